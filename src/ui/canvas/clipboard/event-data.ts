import { customFormatsOf, isMetafileType, normalizeMimeTypes, unmarkedPage } from './clipboard-content'
import type { ClipboardContent, ClipboardReadResult } from './clipboard-content'
import { keptCopy } from './kept-copy'
import { rememberCopy } from './written-copy'

/**
 * Fills the data of a copy, cut or drag event; false when the event has none. Pictures stay behind: an event takes
 * texts only.
 */
export function writeClipboardContentToTransfer(data: DataTransfer | null | undefined, content: ClipboardContent) {
  if (!data) return false
  data.setData('text/plain', content.plainText)
  if (content.html !== undefined) data.setData('text/html', unmarkedPage(content.html))
  for (const { mime, payload } of customFormatsOf(content)) data.setData(mime, payload)
  rememberCopy(content)
  return true
}

/** What a paste event brings, with the given custom formats. */
export function readDataTransfer(
  data: DataTransfer | null | undefined,
  mimeTypes: readonly string[] = [],
): ClipboardReadResult {
  const kept = keptCopy(mimeTypes)
  if (kept) return kept
  const read = (type: string) => data?.getData(type) || data?.getData(`web ${type}`) || ''
  const custom = normalizeMimeTypes(mimeTypes).flatMap((type) => {
    const text = read(type)
    return text ? [[type, text] as const] : []
  })
  return {
    plainText: data?.getData('text/plain') ?? '',
    html: data?.getData('text/html') ?? '',
    custom: Object.fromEntries(custom),
    images: dataTransferImages(data),
    readStatus: 'success',
  }
}

/** What was read from the system's clipboard, as the event of a paste has it. */
export function toDataTransfer({ plainText, html, custom, images }: ClipboardReadResult): DataTransfer {
  const data = new DataTransfer()
  const texts = { 'text/plain': plainText, 'text/html': html, ...custom }
  for (const [type, text] of Object.entries(texts)) if (text) data.setData(type, text)
  for (const [index, image] of images.entries()) {
    const name = `clipboard-${index + 1}.${image.type.split('/')[1] || 'png'}`
    data.items.add(new File([image], name, { type: image.type }))
  }
  return data
}

/** Whether pictures are dragged in from outside. What they are can be read once they are dropped. */
export const carriesPictures = ({ dataTransfer }: DragEvent): boolean =>
  [...(dataTransfer?.items ?? [])].some(({ kind, type }) => kind === 'file' && type.startsWith('image/'))

/** Most systems know no type for a metafile on disk, many none for the photos of some phones. */
const UNTYPED_ENDING = /\.([ew]mf|hei[cf])$/i

/** Pictures among the files of a paste or drop event, metafiles too. */
export function dataTransferImages(data: DataTransfer | null | undefined): File[] {
  const files = [...(data?.files ?? [])]
  const items = files.length ? [] : [...(data?.items ?? [])].filter(({ kind }) => kind === 'file')
  return [...files, ...items.flatMap((item) => item.getAsFile() ?? [])].flatMap((file) => {
    if (file.type.startsWith('image/') || isMetafileType(file.type)) return [file]
    const ending = file.type === '' ? UNTYPED_ENDING.exec(file.name)?.[1] : undefined
    return ending ? [new File([file], file.name, { type: `image/${ending.toLowerCase()}` })] : []
  })
}
