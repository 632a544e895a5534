/**
 * Holds the MIME type that marks Word's .docx files.
 */
export const docxType = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'
