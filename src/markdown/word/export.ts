import { mayLoadPicture } from '@/core/host'
import { type App, createApp, h, shallowRef } from 'vue'
import { editorTaskAbortError, throwIfEditorTaskAborted, withEditorTaskAbort } from '@/core/artifacts'
import { encodeBase64 } from '@/ooxml'
import type { FontResolver } from '@/text/fonts'
import { fetchedAhead } from '@/ui/base'
import type { ExportOptions } from '@/ui/document'
import { resolveTableGeometry, textColumnWidth } from '@/word/layout'
import {
  createParagraph,
  type InlineNode,
  mapInlineNodes,
  type ParagraphBlock,
  type PictureNode,
  usualPageSize,
  walkInlineNodes,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { createWordEditorController } from '@/word/session'
import { htmlToMarkdown, readHtmlTable } from '../html/markdown'
import type { LinkResolver, ResourceResolver } from '../render/references'
import { withCodeColors } from './code-colors'
import { htmlPictureSize, htmlPictureType } from './inline-nodes'
import { type MarkdownWordOptions, projectMarkdownToWord } from './projection'
import { headingLevel, looseItem, tightItem } from './styles'
import { pictureAddress } from './word-document'

const loadWordEditor = fetchedAhead(() => import('@/word/editor'))

export interface MarkdownExportSettings extends ExportOptions {
  readonly fileName: string
  /** Blocks of raw HTML become text that says the same, instead of their source. */
  readonly allowHtml?: boolean | undefined
  readonly resolveLink?: LinkResolver | undefined
  readonly resolveResource?: ResourceResolver | undefined
  readonly fontResolver?: FontResolver | undefined
}

interface LoadedPicture {
  readonly src: string
  readonly widthPx: number
  readonly heightPx: number
}

/** Other programs show these; anything else is drawn anew. */
const officeTypes = new Set(['image/png', 'image/jpeg', 'image/gif'])
/** Of drawings, for paper. */
const density = 2

/** A picture as a data address, with its own size; nothing for one that can't be had. */
async function loadPicture(address: string, signal?: AbortSignal): Promise<LoadedPicture | undefined> {
  if (!mayLoadPicture(address)) return undefined
  try {
    const response = await fetch(address, signal && { signal })
    const blob = response.ok ? await response.blob() : undefined
    if (!blob?.type.startsWith('image/')) return undefined
    const url = URL.createObjectURL(blob)
    try {
      const image = new Image()
      image.src = url
      await image.decode()
      const { naturalWidth: width, naturalHeight: height } = image
      const size = { widthPx: width, heightPx: height }
      const type = blob.type.split(';')[0]!
      if (!officeTypes.has(type)) return { ...size, src: drawnPicture(image, width * density, height * density) }
      return { ...size, src: `data:${type};base64,${encodeBase64(new Uint8Array(await blob.arrayBuffer()))}` }
    } finally {
      URL.revokeObjectURL(url)
    }
  } catch {
    throwIfEditorTaskAborted(signal)
    return undefined
  }
}

function drawnPicture(image: HTMLImageElement, width: number, height: number): string {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width, height })
  canvas.getContext('2d')!.drawImage(image, 0, 0, width, height)
  return canvas.toDataURL('image/png')
}

/** Pictures come along in the file. Of one that can't be had the text stays, with a link to where it should be. */
async function withPictures(document: WordDocument, settings: MarkdownExportSettings): Promise<WordDocument> {
  const sources = new Set<string>()
  walkInlineNodes(document.blocks, (node) => {
    if (node.type === 'inlinePicture' && node.src) sources.add(node.src)
  })
  if (!sources.size) return document
  const { signal, resolveResource } = settings
  const loaded = new Map<string, LoadedPicture | undefined>()
  for (const src of sources) {
    throwIfEditorTaskAborted(signal)
    loaded.set(src, await loadPicture(pictureAddress(src, resolveResource), signal))
  }
  const widest = Math.floor(textColumnWidth(document.sections[0]!))
  const placed = (node: PictureNode): InlineNode => {
    const picture = loaded.get(node.src ?? '')
    if (picture) {
      const { widthPx = picture.widthPx, heightPx = picture.heightPx, sourcePath, ...rest } = node
      const asked = node.sourceType === htmlPictureType && htmlPictureSize(sourcePath ?? '', picture)
      const size = { widthPx, heightPx, ...asked }
      const scale = Math.min(1, widest / size.widthPx)
      const [width, height] = [size.widthPx, size.heightPx].map((side) => Math.round(side * scale))
      return { ...rest, src: picture.src, widthPx: width!, heightPx: height! }
    }
    const text = node.altText || node.src || ''
    const look = { color: '0563C1', underline: 'single' }
    const children: InlineNode[] = [{ id: `${node.id}-text`, type: 'text', text, format: look }]
    return { id: node.id, type: 'hyperlink', url: node.src ?? '', children }
  }
  const blocks = mapInlineNodes(document.blocks, (node) => (node.type === 'inlinePicture' ? placed(node) : node))
  return { ...document, blocks }
}

/** Markdown has no merged cells, and keeps no lists in them. */
const readHtml: MarkdownWordOptions['readHtml'] = (html) =>
  readHtmlTable(html) ?? htmlToMarkdown(html, { inlineHtml: true, sides: true })

/** Side by side, two tables would be one. The last item of a list has as much room above a table as other paragraphs. */
const withTablesApart = (document: WordDocument): WordDocument => ({
  ...document,
  blocks: document.blocks.flatMap((block, index, blocks): WordBlock[] => {
    if (blocks[index + 1]?.type !== 'table') return [block]
    if (block.type === 'table') return [block, createParagraph(`${block.id}-end`)]
    return block.type === 'paragraph' && block.format.listType
      ? [{ ...block, format: { ...block.format, ...looseItem } }]
      : [block]
  }),
})

const isEquationLine = (node: InlineNode) => node.type === 'math' && node.display === true
const isBlank = (node: InlineNode) => node.type === 'break' || (node.type === 'text' && !node.text.trim())

/** Other programs put an equation that has a line of its own between the words of its paragraph: it becomes one. */
const withEquationsApart = (document: WordDocument): WordDocument => ({
  ...document,
  blocks: document.blocks.flatMap((block): WordBlock[] => {
    if (block.type !== 'paragraph' || block.format.listType || !block.children.some(isEquationLine)) return [block]
    const parts: InlineNode[][] = [[]]
    for (const node of block.children) {
      if (isEquationLine(node)) parts.push([node], [])
      else if (parts.at(-1)!.length || !isBlank(node)) parts.at(-1)!.push(node)
    }
    const ended = parts.map((part) => part.slice(0, part.findLastIndex((node) => !isBlank(node)) + 1))
    const lines = ended.filter((part) => part.length > 0)
    return lines.map((children, index) => ({
      ...block,
      id: index ? `${block.id}-${index}` : block.id,
      children,
      format: { ...block.format, ...(index < lines.length - 1 && tightItem) },
    }))
  }),
})

/** The place in the document that a link leads to; nothing for other addresses. */
function placeOf(node: InlineNode): string | undefined {
  if (node.type !== 'hyperlink' || !node.url?.startsWith('#')) return undefined
  try {
    return decodeURIComponent(node.url.slice(1))
  } catch {
    return node.url.slice(1)
  }
}

/** What links call a paragraph: a heading has a name by itself, others say it, as in `Text {#name}`. */
function nameOf({ styleId, sourcePath, sourceAnchors }: ParagraphBlock): string {
  if (headingLevel(styleId)) return sourcePath ?? ''
  const [attributes] = sourceAnchors ?? []
  return (typeof attributes === 'string' && /[{\s]#([^\s{}]+)/.exec(attributes)?.[1]) || ''
}

/** Links lead where the host says. */
function withResolvedLinks(document: WordDocument, resolveLink: LinkResolver | undefined): WordDocument {
  if (!resolveLink) return document
  const blocks = mapInlineNodes(document.blocks, (node) => {
    if (node.type !== 'hyperlink' || node.url === undefined) return node
    const url = resolveLink(node.url, { source: 'markdown', tag: 'a' })
    return typeof url === 'string' ? { ...node, url } : node
  })
  return { ...document, blocks }
}

/** Paragraphs to which links lead get bookmarks. Their names can't hold what those of headings may. */
function withNamedPlaces(document: WordDocument): WordDocument {
  const names = new Map<string, string>()
  walkInlineNodes(document.blocks, (node) => {
    const place = placeOf(node)
    if (place) names.set(place, `_heading_${names.size + 1}`)
  })
  if (!names.size) return document
  const places = new Set<string>()
  const named = document.blocks.map((block) => {
    const own = block.type === 'paragraph' ? nameOf(block) : ''
    const name = names.get(own)
    if (block.type !== 'paragraph' || !name || places.has(own)) return block
    places.add(own)
    const { id, children } = block
    return { ...block, children: [{ id: `${id}-name`, type: 'bookmark', name, children } as const] }
  })
  const blocks = mapInlineNodes(named, (node) => {
    const place = placeOf(node) ?? ''
    return node.type === 'hyperlink' && places.has(place) ? { ...node, url: `#${names.get(place)}` } : node
  })
  return { ...document, blocks }
}

/** Not every program shares a table's width out by its texts, so that the file says how wide columns are. */
function withColumnWidths(document: WordDocument): WordDocument {
  const available = textColumnWidth(document.sections[0]!)
  const blocks = document.blocks.map((block) => {
    if (block.type !== 'table' || block.columns?.some(({ width }) => width)) return block
    const { columnWidths } = resolveTableGeometry(block, available, document.styles)
    const sized = { ...block, columns: columnWidths.map((width) => ({ width: `${width * 0.75}pt` })) }
    const adapted = resolveTableGeometry(sized, available, document.styles).columnWidths
    // Programs would else widen columns again in which long names are broken.
    const isKept = adapted.every((width, index) => Math.abs(width - columnWidths[index]!) < 1)
    return isKept ? sized : { ...sized, autoFit: 'fixed' as const }
  })
  return { ...document, blocks }
}

/** The paper on which the reader's device prints. */
function withUsualPaper(document: WordDocument): WordDocument {
  const pageSize = usualPageSize(new Intl.NumberFormat().resolvedOptions().locale)
  return pageSize ? { ...document, sections: document.sections.map((section) => ({ ...section, pageSize })) } : document
}

async function writeDocx(source: string, settings: MarkdownExportSettings): Promise<Blob> {
  const { fileName: documentName, signal } = settings
  const { document } = projectMarkdownToWord(source, { documentName, ...(settings.allowHtml && { readHtml }) })
  const linked = withResolvedLinks(withUsualPaper(document), settings.resolveLink)
  const readable = withCodeColors(withNamedPlaces(withTablesApart(withEquationsApart(linked))))
  const complete = withColumnWidths(await withPictures(readable, settings))
  const controller = createWordEditorController({ document: complete, documentName })
  try {
    await withEditorTaskAbort(controller.ready(), signal)
    return await controller.save(signal && { signal })
  } finally {
    controller.dispose()
  }
}

/** The pages as the Word editor makes them, which works unseen beside the page. */
async function writePdf(docx: Blob, settings: MarkdownExportSettings): Promise<Blob> {
  const { fileName, fontResolver, signal, onPage } = settings
  const { docxContribution } = await loadWordEditor()
  throwIfEditorTaskAborted(signal)
  const context = {
    artifactId: 'markdown-pages',
    fileName: fileName.replace(/\.(?:md|markdown)$/i, '.docx'),
    source: docx,
    role: 'viewer',
    readonly: true,
    headerMode: 'compact',
    ribbonMode: 'desktop',
    services: {},
    ...(fontResolver && { fontResolver }),
  } as const
  const { component, props } = docxContribution.createBinding(context)
  const host = document.createElement('div')
  host.ariaHidden = 'true'
  host.inert = true
  host.style.cssText = 'position:fixed;top:0;left:-10000px;width:1000px;height:1000px;pointer-events:none'
  document.body.append(host)
  const exposed = shallowRef<unknown>()
  let app: App | undefined
  try {
    app = createApp({ render: () => h(component, { ...props, ref: exposed }) })
    // Its gradients aren't those of documents that are open.
    app.config.idPrefix = 'export'
    app.mount(host)
    const editor = docxContribution.adaptExposed(exposed.value, context)
    if (!editor?.export) throw new Error('The pages could not be made.')
    await editor.ready(signal)
    return await editor.export({ format: 'pdf', ...(signal && { signal }), ...(onPage && { onPage }) })
  } finally {
    app?.unmount()
    host.remove()
  }
}

/** The document for others to read. Each export works on the text that it was given. */
export async function exportMarkdownDocument(
  source: string,
  format: 'docx' | 'pdf',
  settings: MarkdownExportSettings,
): Promise<Blob> {
  if (settings.signal?.aborted) throw editorTaskAbortError(settings.signal)
  const docx = await writeDocx(source, settings)
  return format === 'docx' ? docx : writePdf(docx, settings)
}
