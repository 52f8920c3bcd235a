import { OpenXmlPackage, writeZip } from '@/ooxml'
import { KernelFailure } from '@/kernels/frame'
import { childrenOf, type InlineNode, type WordBlock, type WordDocument, type WordSection } from '@/word/model'
import type { KernelOpenOptions, WordKernelAnswer, WordKernelOperation, WordKernelOperations } from '@/word/session/model'
import { type OpenOptions, readDocument } from './read/document'
import { readEmbeddedFonts } from './read/fonts'

/** Answers each request that the kernel knows. */
export type Operations = {
  readonly [Op in WordKernelOperation]?: (members: WordKernelOperations[Op]['members']) => WordKernelAnswer<Op> | void
}

/** How many blocks callers should ask for at a time. */
const PAGE_SIZE = 256

/** One document with its package, and all that can be asked of it. */
export class WordKernel {
  /** A longer request as JSON is refused. */
  maxRequestBytes: number | undefined
  private options: OpenOptions = {}
  private file: OpenXmlPackage | undefined
  private current: WordDocument | undefined

  open(bytes: Uint8Array): void {
    const file = new OpenXmlPackage(bytes)
    this.current = readDocument(file, this.options).document
    this.file = file
  }

  get document(): WordDocument {
    if (!this.current) throw new KernelFailure('NotFound', 'No document is open.')
    return this.current
  }

  private get package(): OpenXmlPackage {
    if (!this.file) throw new KernelFailure('NotFound', 'No document is open.')
    return this.file
  }

  save(): Uint8Array {
    return writeZip(this.package.entries.values())
  }

  readonly operations: Operations = {
    configure: ({ options, maxRequestBytes }) => {
      if (options) this.options = openOptions(options)
      this.maxRequestBytes = maxRequestBytes
    },
    projection: () => {
      const { blocks, ...model } = this.document
      return { total: blocks.length, pageSize: PAGE_SIZE, hasPictures: hasPictures(this.document), model }
    },
    view: ({ from, limit }) => ({ blocks: this.document.blocks.slice(from, from + limit) }),
    model: ({ omitBodySourceAnchors }) =>
      omitBodySourceAnchors ? { ...this.document, blocks: withoutAnchors(this.document.blocks) } : this.document,
    embeddedFonts: () => readEmbeddedFonts(this.package),
    packageRelationships: () => {
      const { mainPart = null } = this.package
      return this.package.loadRelationships(mainPart).map(({ id, target, isExternal, partPath }) => ({
        id,
        target,
        ...(isExternal && { targetMode: 'External' as const }),
        ...(partPath !== undefined && { resolvedPath: partPath.replace(/^\//, '') }),
      }))
    },
    hasNativeAssembly: () => ({ supported: true }),
  }
}

function openOptions({ documentName, paragraphAnchorAttributes }: KernelOpenOptions): OpenOptions {
  return {
    ...(documentName !== undefined && { documentName }),
    ...(paragraphAnchorAttributes && { anchorAttributes: paragraphAnchorAttributes }),
  }
}

const PICTURES: ReadonlySet<string> = new Set(['inlinePicture', 'inlineDrawing'])

const showsPicture = (nodes: readonly InlineNode[]): boolean =>
  nodes.some((node) => PICTURES.has(node.type) || showsPicture(childrenOf(node) ?? []))

const blocksShowPicture = (blocks: readonly WordBlock[]): boolean =>
  blocks.some((block) => {
    if (block.type === 'paragraph') return showsPicture(block.children)
    return block.type === 'table' && block.rows.some((row) => row.cells.some((cell) => blocksShowPicture(cell.blocks)))
  })

const sectionShowsPicture = ({ header, footer }: WordSection): boolean =>
  [header, footer].some((side) =>
    [side?.content, side?.firstPageContent, side?.evenPageContent].some((content) =>
      content?.some(
        (one) => one.runs.some((run) => run.type === 'object') || (one.table && blocksShowPicture([one.table])),
      ),
    ),
  )

const hasPictures = (document: WordDocument): boolean =>
  document.sections.some(sectionShowsPicture) || blocksShowPicture(document.blocks)

function withoutAnchors(blocks: readonly WordBlock[]): readonly WordBlock[] {
  return blocks.map((block) => {
    const { sourceAnchors: _, ...rest } = block
    if (rest.type !== 'table') return rest as WordBlock
    return {
      ...rest,
      rows: rest.rows.map((row) => ({
        ...row,
        cells: row.cells.map((cell) => ({ ...cell, blocks: withoutAnchors(cell.blocks) })),
      })),
    }
  })
}
