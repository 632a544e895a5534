/** Temporary URL scheme for images until they are uploaded, followed by the image's id. Never sent to the server. */
export const placeholderScheme = 'sorna-docx-image://'
