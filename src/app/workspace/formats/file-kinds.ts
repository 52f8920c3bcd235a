import type { LoaderKey } from './format-loaders'

/** Which editor knows a file by its ending. Endings that aren't here make the workspace ask all editors. */
const endings: Readonly<Record<LoaderKey, string>> = {
  notes: 'vornpad xopp xoj',
  docx: 'docx docm dotx dotm doc dot rtf odt',
  pptx: 'pptx pptm ppsx ppsm potx potm ppt pps pot odp',
  xlsx: 'xlsx xlsm xltx xltm xlsb xls xlt csv tsv tab ods jmp',
  vsdx: 'vsdx vsdm vstx vstm vssx vssm vsd',
  markdown: 'md markdown mdown mkd',
  pdf: 'pdf',
  ofd: 'ofd',
  epub: 'epub',
  text: 'txt log json xml yaml yml html htm css js ts py java c cpp h sql sh ini toml',
  image: 'png jpg jpeg jfif gif webp bmp svg avif heic heif hif tif tiff ico dib emf wmf',
}

const hints = new Map(
  Object.entries(endings).flatMap(([key, list]) =>
    list.split(' ').map((ending) => [ending, key as LoaderKey] as const),
  ),
)

/** Endings that mean the same as another one, which the editors list. */
const aliases: Readonly<Record<string, string>> = { jfif: 'jpg', tab: 'tsv', htm: 'html', mdown: 'md', mkd: 'md' }

/** In lower case and without its dot; empty when the name has none. */
export function extensionOf(fileName: string): string {
  return /\.([^./\\]+)$/.exec(fileName)?.[1]?.toLowerCase() ?? ''
}

/** Servers number or date their older logs behind the ending: "app.log.1", "app.log-20260301". */
export const withoutLogNumber = (fileName: string) => fileName.replace(/(?<=\.log)(?:[.-]\d+)+$/i, '')

export function withExtension(fileName: string, extension: string): string {
  return `${fileName.replace(/\.[^./\\]+$/, '')}.${extension}`
}

const endingsOfContent: Readonly<Record<string, readonly string[]>> = {
  'image/png': ['png'],
  'image/jpeg': ['jpg', 'jpeg', 'jfif'],
  'image/webp': ['webp'],
  'application/vnd.vornix.notebook+zip': ['vornpad'],
}

/**
 * The name, with another ending where the file is of another kind: changed vector pictures become pixels, and notes that
 * Xournal can't hold a notebook.
 */
export function nameOfContent(fileName: string, type: string): string {
  const endings = endingsOfContent[type]
  return !endings || endings.includes(extensionOf(fileName)) ? fileName : withExtension(fileName, endings[0]!)
}

export function loaderForExtension(extension: string): LoaderKey | undefined {
  return hints.get(extension)
}

export function registryKeyOf(extension: string): string {
  return Object.hasOwn(aliases, extension) ? aliases[extension]! : extension
}
