/*
 * Builds the file picker's filter for Word files and adds or strips the `.docx` ending of names,
 * matching it in any letter case.
 */
import { docxType } from '@/lib/docxType'
import { pickFile } from '@/platform/pickFile'

export const docxAccept = `.docx,${docxType}`

export const isDocxName = (name: string) => /\.docx$/i.test(name)

export const withDocxExtension = (name: string) => (isDocxName(name) ? name : `${name}.docx`)

export const withoutDocxExtension = (name: string) => name.replace(/\.docx$/i, '')

/** Resolves to null if the user cancels. */
export const pickDocxFile = () => pickFile(docxAccept)
