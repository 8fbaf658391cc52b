/** Reads what was dragged in from the computer. What can't be read is left out, and counted. */

export interface DroppedFolder {
  name: string
  /** Paths are relative to the folder, without a leading slash. */
  files: { file: File; relativePath: string }[]
  /** Parents come before their children. */
  directories: string[]
  unreadable: number
}

const isFolder = (entry: FileSystemEntry): entry is FileSystemDirectoryEntry => entry.isDirectory
const isFile = (entry: FileSystemEntry): entry is FileSystemFileEntry => !entry.isDirectory

/** Has to be called within the drop event: afterwards the transfer is empty. */
export function collectEntries(transfer: DataTransfer) {
  const entries = Array.from(transfer.items ?? []).flatMap(
    (item) => (item.kind === 'file' && item.webkitGetAsEntry?.()) || [],
  )
  return {
    fileEntries: entries.filter(isFile),
    folderEntries: entries.filter(isFolder),
    plainFiles: entries.length === 0 ? Array.from(transfer.files) : [],
  }
}

const readFile = (entry: FileSystemFileEntry) =>
  new Promise<File | undefined>((resolve) => entry.file(resolve, () => resolve(undefined)))

const readBatch = (reader: FileSystemDirectoryReader) =>
  new Promise<FileSystemEntry[] | undefined>((resolve) =>
    reader.readEntries(resolve, () => resolve(undefined)),
  )

export async function walkFolder(root: FileSystemDirectoryEntry): Promise<DroppedFolder> {
  const folder: DroppedFolder = { name: root.name, files: [], directories: [], unreadable: 0 }

  async function take(entry: FileSystemEntry, relativePath: string) {
    if (isFolder(entry)) {
      folder.directories.push(relativePath)
      await walk(entry, `${relativePath}/`)
    } else if (isFile(entry)) {
      const file = await readFile(entry)
      if (file) folder.files.push({ file, relativePath })
      else folder.unreadable += 1
    }
  }

  /** Reads a directory, which hands out its entries in batches, until one is empty. */
  async function walk(directory: FileSystemDirectoryEntry, prefix: string) {
    const reader = directory.createReader()
    let batch = await readBatch(reader)
    while (batch?.length) {
      for (const entry of batch) await take(entry, prefix + entry.name)
      batch = await readBatch(reader)
    }
    if (!batch) folder.unreadable += 1
  }

  await walk(root, '')
  return folder
}

async function readLooseFiles({ fileEntries, plainFiles }: ReturnType<typeof collectEntries>) {
  const files = [...plainFiles]
  for (const entry of fileEntries) {
    const file = await readFile(entry)
    if (file) files.push(file)
  }
  return files
}

/** Reads the files for attachments, which can't be folders. */
export async function readDroppedFiles(transfer: DataTransfer) {
  const entries = collectEntries(transfer)
  return { files: await readLooseFiles(entries), skippedFolders: entries.folderEntries.length }
}

/** Reads files and folders for an upload, with all that is in them. */
export async function readDroppedContents(transfer: DataTransfer) {
  const entries = collectEntries(transfer)
  const files = await readLooseFiles(entries)
  const folders: DroppedFolder[] = []
  let unreadable = entries.plainFiles.length + entries.fileEntries.length - files.length
  for (const entry of entries.folderEntries) {
    const folder = await walkFolder(entry)
    folders.push(folder)
    unreadable += folder.unreadable
  }
  return { files, folders, unreadable }
}
