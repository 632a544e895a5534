/** Word documents, as browsers and archives name them. */
export const docxType = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'
