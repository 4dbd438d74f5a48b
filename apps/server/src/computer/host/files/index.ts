/** The one door to the files of the user's own computer. */
import type { FileRequest } from '../../service/file-request.ts'
import { createFile, edit, read, readPdf, write, writePdf } from './contents.ts'
import { deleteDirectory, deleteEmptyDirectory, deleteFile, deletePlan, trash } from './deletion.ts'
import { createDirectory, list, tree } from './folders.ts'
import type { HostFiles } from './guards.ts'
import { copy, move } from './transfer.ts'

const OPERATIONS: Record<FileRequest['operation'], (request: FileRequest, host: HostFiles) => Promise<object>> = {
  list,
  tree,
  read,
  read_pdf: readPdf,
  write,
  write_pdf: writePdf,
  edit,
  create_file: createFile,
  create_directory: createDirectory,
  mkdir: async (request, host) => ({ path: (await createDirectory(request, host)).path }),
  copy,
  move,
  rename: move,
  trash,
  delete_plan: deletePlan,
  delete_file: deleteFile,
  delete_directory: deleteDirectory,
  delete_empty_directory: deleteEmptyDirectory,
}

/** A refusal is a `HostPathError`; any other failure is the system's own. */
export function hostFile(request: FileRequest, host: HostFiles): Promise<object> {
  return OPERATIONS[request.operation](request, host)
}
