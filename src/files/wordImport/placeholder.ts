/** Where a picture of the document stands until it is stored, followed by its id. Never leaves this device. */
export const placeholderScheme = 'sorna-docx-image://'
