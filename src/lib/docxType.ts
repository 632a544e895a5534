/** MIME type of Word documents. */
export const docxType = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'
