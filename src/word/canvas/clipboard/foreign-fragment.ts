import { type ClipboardFragment, childrenOf, type InlineNode, type WordBlock } from '@/word/model'
import type { WordRendering } from '@/word/render'
import type { PastedBlock } from './html-tables'
import type { PastedList } from './pasted-lists'

/** A picture that only its own document can show: by a relationship of its package, or by registered media. */
type Borrowed = Extract<InlineNode, { type: 'inlinePicture' }>

export interface InsertedPicture {
  readonly id: string
  readonly mimeType: string
  readonly data: Uint8Array<ArrayBuffer>
}

function mapPictures(blocks: readonly WordBlock[], change: (picture: Borrowed) => InlineNode | undefined): WordBlock[] {
  const inlines = (nodes: readonly InlineNode[]): InlineNode[] =>
    nodes.flatMap((node) => {
      if (node.type === 'inlinePicture') return change(node) ?? []
      const children = childrenOf(node)
      return [children ? ({ ...node, children: inlines(children) } as InlineNode) : node]
    })
  return blocks.map((block): WordBlock => {
    if (block.type === 'paragraph') return { ...block, children: inlines(block.children) }
    if (block.type !== 'table') return block
    const rows = block.rows.map((row) => ({
      ...row,
      cells: row.cells.map((cell) => ({ ...cell, blocks: mapPictures(cell.blocks, change) })),
    }))
    return { ...block, rows }
  })
}

/** The bytes of the pictures that were copied last, for other documents of this page. */
let copied = new Map<string, Promise<Blob | undefined>>()

const bytesOf = async (url: string): Promise<Blob | undefined> => {
  try {
    return await (await fetch(url)).blob()
  } catch {
    return undefined // Its document was closed meanwhile.
  }
}

export function keepCopiedPictures({ blocks }: ClipboardFragment, urlOf: WordRendering['pictureUrl']): void {
  copied = new Map()
  mapPictures(blocks, (picture) => {
    const url = picture.src ? undefined : urlOf(picture)
    if (url) copied.set(picture.id, bytesOf(url))
    return picture
  })
}

/** A fragment of another document, with the bytes of its pictures. One that can't be had anymore is left out. */
export async function adoptFragment(
  fragment: ClipboardFragment,
): Promise<{ readonly fragment: ClipboardFragment; readonly mediaAssets: readonly InsertedPicture[] }> {
  const mediaAssets = new Map<string, InsertedPicture>()
  for (const [id, bytes] of copied) {
    const blob = await bytes
    if (!blob) continue
    const data = new Uint8Array(await blob.arrayBuffer())
    mediaAssets.set(id, { id: `word-pasted-${crypto.randomUUID()}`, mimeType: blob.type || 'image/png', data })
  }
  const used = new Set<InsertedPicture>()
  const blocks = mapPictures(fragment.blocks, (picture) => {
    const { relationshipId: _, svgRelationshipId: __, partPath: ___, assetId: ____, ...own } = picture
    if (own.src) return own
    const asset = mediaAssets.get(picture.id)
    if (!asset) return undefined
    used.add(asset)
    return { ...own, src: '', assetId: asset.id }
  })
  return { fragment: { version: 1, blocks: blocks.map(withoutOwnList) }, mediaAssets: [...used] }
}

/** Numbers of lists mean other lists elsewhere: the list itself goes along. */
function withoutOwnList(block: WordBlock): WordBlock {
  if (block.type === 'table') {
    const rows = block.rows.map((row) => ({
      ...row,
      cells: row.cells.map((cell) => ({ ...cell, blocks: cell.blocks.map(withoutOwnList) })),
    }))
    return { ...block, rows }
  }
  if (block.type !== 'paragraph' || !block.numbering) return block
  const { numbering, listId: _, listLevel: __, ...rest } = block
  const { format, level, levelText, marker, start } = numbering
  const isBullet = format === 'bullet'
  const list: PastedList = {
    kind: isBullet ? 'bullet' : 'numbering',
    level,
    format,
    levelText: isBullet ? marker : (levelText ?? `%${level + 1}.`),
    ...(start !== undefined && { start }),
  }
  const pasted: PastedBlock = {
    ...rest,
    format: { ...rest.format, listType: isBullet ? 'bullet' : 'decimal', listLevel: level },
    __pastedList: list,
  }
  return pasted
}

/** Between the margins of a letter. */
const WIDEST_PICTURE = 624

/** A fragment whose pictures all have a size. One that can't be drawn is left out. */
export async function withPictureSizes(fragment: ClipboardFragment): Promise<ClipboardFragment> {
  const sizes = new Map<string, Pick<Borrowed, 'widthPx' | 'heightPx'>>()
  const waiting: Promise<void>[] = []
  mapPictures(fragment.blocks, (picture) => {
    const image = new Image()
    image.src = picture.src!
    const measure = () => {
      const { widthPx = image.naturalWidth, heightPx = image.naturalHeight } = picture
      const scale = Math.min(1, WIDEST_PICTURE / widthPx)
      sizes.set(picture.id, { widthPx: widthPx * scale, heightPx: heightPx * scale })
    }
    waiting.push(image.decode().then(measure, () => undefined))
    return picture
  })
  await Promise.all(waiting)
  const blocks = mapPictures(fragment.blocks, (picture) => {
    const size = sizes.get(picture.id)
    return size && { ...picture, ...size }
  })
  return { ...fragment, blocks }
}
