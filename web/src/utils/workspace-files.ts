/** What kind of file a name stands for, and how sizes, listings and paths of a workspace are written. */
import type { ContainerFileEntry } from '@tavro/sdk'
import { EXTENSION_LANGUAGE_MAP, getExtension } from './file-language'

export type DocumentPreviewKind = 'pdf' | 'docx'

export const WORKSPACE_ROOT = '/data'

const MIB = 1024 * 1024
export const PDF_PREVIEW_MAX_BYTES = 50 * MIB
export const DOCX_PREVIEW_MAX_BYTES = 20 * MIB
export const TEXT_PREVIEW_MAX_BYTES = 5 * MIB

const words = (...lines: string[]) => lines.flatMap((line) => line.split(' '))

const TEXT_EXTENSIONS = new Set([
  ...EXTENSION_LANGUAGE_MAP.keys(),
  ...words(
    'txt log env lock csv tsv properties cfg cmake',
    'gitignore gitattributes editorconfig prettierrc eslintrc babelrc npmrc nvmrc dockerignore',
  ),
])
/** Names such as ".gitignore" are missing here because their extension tells already. */
const TEXT_FILENAMES = new Set(
  words(
    'Makefile Dockerfile Vagrantfile Gemfile Rakefile Procfile LICENSE CHANGELOG README AUTHORS CONTRIBUTORS',
    '.env.local .env.development .env.production',
  ),
)
const IMAGE_EXTENSIONS = new Set(words('png jpg jpeg gif webp svg ico bmp avif'))

export const isTextFile = (filename: string) =>
  TEXT_FILENAMES.has(filename) || TEXT_EXTENSIONS.has(getExtension(filename))
/** An SVG is both an image and a text; viewers that have to choose show the text. */
export const isImageFile = (filename: string) => IMAGE_EXTENSIONS.has(getExtension(filename))
export const isMarkdownFile = (filename: string) => ['md', 'markdown'].includes(getExtension(filename))
export const isHtmlFile = (filename: string) => ['html', 'htm'].includes(getExtension(filename))
/** The archives that the server can extract. */
export const isArchiveFile = (filename: string) => /\.(?:zip|tar\.gz|tgz)$/i.test(filename)

export function getDocumentPreviewKind(filename = ''): DocumentPreviewKind | undefined {
  const extension = getExtension(filename)
  return extension === 'pdf' || extension === 'docx' ? extension : undefined
}

export const getDocumentPreviewMaxBytes = (kind: DocumentPreviewKind) =>
  kind === 'pdf' ? PDF_PREVIEW_MAX_BYTES : DOCX_PREVIEW_MAX_BYTES

export const getDocumentMimeType = (kind: DocumentPreviewKind) =>
  kind === 'pdf'
    ? 'application/pdf'
    : 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'

export const compareFileNames = (a: string, b: string) => a.localeCompare(b)

export const sortDirsFirst = (entries: readonly ContainerFileEntry[]): ContainerFileEntry[] =>
  entries.toSorted(
    (a, b) =>
      Number(Boolean(b.isDir)) - Number(Boolean(a.isDir)) || compareFileNames(a.name ?? '', b.name ?? ''),
  )

/** A text that differs as soon as anything in a listing does, its order included. */
export const directoryEntriesFingerprint = (entries: readonly ContainerFileEntry[]) =>
  entries
    .map(({ path, name, isDir, size, modTime, mode }) =>
      [path, name, isDir ? '1' : '0', size ?? -1, modTime, mode].join('\0'),
    )
    .join('\n')

export const joinPath = (...parts: string[]) => parts.join('/').replace(/\/+/g, '/').replace(/\/$/, '') || '/'

export const parentPath = (path: string) => path.replace(/\/$/, '').split('/').slice(0, -1).join('/') || '/'
