/** Folders that sessions of any workspace are put into. None can be made yet. */
export class SessionFolders {
  list(): unknown[] {
    return []
  }
}
