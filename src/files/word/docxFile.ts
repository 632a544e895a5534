import { docxType } from '@/lib/docxType'
import { pickFile } from '@/platform/pickFile'

export const docxAccept = `.docx,${docxType}`

export const isDocxName = (name: string) => /\.docx$/i.test(name)

export const withDocxEnding = (name: string) => (isDocxName(name) ? name : `${name}.docx`)

export const withoutDocxEnding = (name: string) => name.replace(/\.docx$/i, '')

/** null when the chooser is closed without a choice. */
export const pickDocxFile = () => pickFile(docxAccept)
