import { AppFailure } from '../../failure'
import { extensionOf, loaderForExtension, withExtension } from './file-kinds'
import type { AppFormat, AppFormatEntry } from './format-table'

interface FileContent {
  readonly format: AppFormat
  /** The ending that such a file has. */
  readonly extension: string
  /** Endings under which it opens, where these aren't all of its format. */
  readonly endings?: RegExp
}

const BEGINNINGS: readonly (readonly [RegExp, AppFormat, string])[] = [
  [/^%PDF-/, 'pdf', 'pdf'],
  [/^\x89PNG\r\n/, 'image', 'png'],
  [/^\xFF\xD8\xFF/, 'image', 'jpg'],
  [/^GIF8[79]a/, 'image', 'gif'],
  [/^(?:\xEF\xBB\xBF)?\s*<(?:!doctype html|html)[\s>]/i, 'text', 'html'],
]
const RICH_TEXT: FileContent = { format: 'docx', extension: 'rtf', endings: /^rtf$/ }
/** What older files hold under these names. */
const OLDER: readonly (readonly [stream: string, FileContent])[] = [
  ['WordDocument', { format: 'docx', extension: 'doc', endings: /^do[ct]$/ }],
  ['Workbook', { format: 'xlsx', extension: 'xls' }],
  ['Book', { format: 'xlsx', extension: 'xls' }],
]
const MAIN_PARTS: readonly (readonly [RegExp, AppFormat, extension?: string])[] = [
  [/^word\/document\d*\.xml$/, 'docx'],
  [/^xl\/workbook\d*\.xml$/, 'xlsx'],
  [/^ppt\/presentation\d*\.xml$/, 'pptx'],
  [/^visio\/document\d*\.xml$/, 'vsdx'],
  [/^META-INF\/container\.xml$/, 'epub'],
  [/^OFD\.xml$/, 'ofd'],
  [/^notebook\.json$/, 'notes', 'vornpad'],
]
const ARCHIVE = 'PK\x03\x04'
/** Only archives that are a document themselves have such a part. */
const PART = /^(?:mimetype$|\[Content_Types\]\.xml$|(?:META-INF|_rels|docProps|word|xl|ppt|visio)\/)/
/** In bytes. The list of a package's parts is at its end. */
const LONGEST_LIST = 2 ** 20

/** What a file holds, whatever its name says; nothing where that isn't certain. */
export async function contentOf(file: Blob): Promise<FileContent | undefined> {
  const beginning = String.fromCharCode(...new Uint8Array(await file.slice(0, 64).arrayBuffer()))
  const known = BEGINNINGS.find(([pattern]) => pattern.test(beginning))
  if (known) return { format: known[1], extension: known[2] }
  if (beginning.startsWith('{\\rtf')) return RICH_TEXT
  if (beginning.startsWith('\xD0\xCF\x11\xE0')) return olderContentOf(file)
  if (!beginning.startsWith(ARCHIVE)) return undefined
  const found = new Map<AppFormat, FileContent>()
  for (const name of await namesIn(file)) {
    for (const [pattern, format, extension = format] of MAIN_PARTS) {
      if (pattern.test(name)) found.set(format, { format, extension })
    }
  }
  return found.size === 1 ? [...found.values()][0] : undefined
}

/** The names of an archive's files; none where it is damaged, as that is its editor's to mend. */
async function namesIn(file: Blob): Promise<readonly string[]> {
  const { readDirectory } = await import('@/ooxml')
  const skipped = Math.max(0, file.size - LONGEST_LIST)
  const end = new Uint8Array(await file.slice(skipped).arrayBuffer())
  const subarray = (from: number, to: number) => end.subarray(Math.max(0, from - skipped), Math.max(0, to - skipped))
  try {
    const parts = readDirectory({ length: file.size, subarray })
    return [...parts].map(({ header }) => new TextDecoder().decode(header.nameBytes))
  } catch {
    return []
  }
}

/** A document that somebody has packed, by its name in the archive. */
async function packedDocument(file: Blob): Promise<string | undefined> {
  if ((await file.slice(0, ARCHIVE.length).text()) !== ARCHIVE) return undefined
  const names = await namesIn(file)
  if (names.some((name) => PART.test(name))) return undefined
  return names.find((name) => loaderForExtension(extensionOf(name)))?.replace(/^.*\//, '')
}

async function olderContentOf(file: Blob): Promise<FileContent | undefined> {
  const { CompoundFileReader } = await import('@/ooxml')
  const reader = CompoundFileReader.open(new Uint8Array(await file.arrayBuffer()))
  return OLDER.find(([stream]) => reader.exists(stream))?.[1]
}

/** Whether a file may be a text, in whatever encoding; pictures and packages are known by what no text begins with. */
export async function mayBeText(file: Blob): Promise<boolean> {
  const beginning = String.fromCharCode(...new Uint8Array(await file.slice(0, 8).arrayBuffer()))
  return ![ARCHIVE, '\xD0\xCF\x11\xE0', '\x89PNG', '\xFF\xD8\xFF'].some((start) => beginning.startsWith(start))
}

/** Files are opened by their ending. Refuses one that holds something else, and says which ending it needs. */
export async function refuseWrongEnding(
  file: File,
  expected: string | undefined,
  formats: readonly AppFormatEntry[],
): Promise<void> {
  // A file that can't be read says so in its editor.
  const content = await contentOf(file).catch(() => undefined)
  if (!content) {
    const packed = await packedDocument(file).catch(() => undefined)
    if (packed) throw new AppFailure('open.packed', { name: file.name, packed })
    return
  }
  const { endings } = content
  if (endings ? endings.test(extensionOf(file.name)) : content.format === expected) return
  const { documentLabel } = formats.find(({ format }) => format === content.format)!
  // Mail programs and downloads put a second ending behind the right one.
  const withoutLast = file.name.replace(/\.[^.]*$/, '')
  const rightName =
    extensionOf(withoutLast) === content.extension ? withoutLast : withExtension(file.name, content.extension)
  throw new AppFailure('open.wrongEnding', { name: file.name, kind: documentLabel, rightName })
}
