/**
 * English labels for the file manager's upload form, including choosing or creating the folder
 * that receives the files.
 */
export const fileManager = {
  uploadFiles: 'Upload Files',
  targetFolder: 'Target Folder',
  unarchived: 'Unarchived',
  newFolder: 'New Folder',
  folderName: 'Folder name',
  selectFiles: 'Select Files',
  dragOrClick: 'Click to select files',
  supportMultiFiles: 'Multiple files supported',
  uploading: 'Uploading...',
  upload: 'Upload',
  folderCreated: 'Folder created',
}
