/*
 * Writes a choice of blocks to a DOCX blob without touching the open document. The open kernel
 * session only supplies the bytes of its live base; a second session, owned by the export,
 * restores them and is then brought by one restore command to a target document cut down to the
 * blocks. Sections, content controls, comments and revisions are narrowed to match before the plan
 * is made. The saved bytes lose their headers and footers unless the caller asked to keep them.
 */
import {
  collectCommentAnchors,
  planDocumentRestore,
  throwIfAborted,
  walkBlocks,
  type WordBlock,
  type WordDocument,
  WordEditorError,
  type WordSection,
} from '@/word/model'
import { CompactWordSession, errorOf } from '../kernel/compact-session'
import { compileCompactWordKernel } from '../kernel/kernel-module'
import { type EditingState, requireKernel } from '../state'
import { DOCX_MIME_TYPE } from './word-output'

export interface PartialExportOptions {
  readonly signal?: AbortSignal
  /** Refuses when the document has moved on. */
  readonly expectedRevision?: number
  readonly includeHeaderFooter?: boolean
}

/**
 * A DOCX of some blocks. It is cut out of the document's own package, in a kernel instance of its own, so that what
 * remains keeps all that the package says of it. Blocks may also be new ones, or changed copies.
 */
export async function exportBlocks(
  state: EditingState,
  blocks: readonly WordBlock[],
  fileName: string,
  { signal, includeHeaderFooter = false }: PartialExportOptions = {},
): Promise<Blob> {
  const operation = 'Content-unit export'
  if (blocks.length === 0) {
    throw new WordEditorError('InvalidArgument', 'The content unit has no body content.')
  }
  throwIfAborted(signal, operation)
  // The document and the base bytes are both read before the first await. An edit made while the
  // kernel compiles therefore can't leave the target and the package at different states.
  const { document } = state
  const base = requireKernel(state, 'exporting DOCX').session.binary('exportLiveBase', {}).bytes
  const session = await CompactWordSession.create(await compileCompactWordKernel())
  try {
    throwIfAborted(signal, operation)
    session.restoreLiveBase(base)
    const target = partOf(document, blocks, fileName, includeHeaderFooter)
    const current = session.document
    // The top-level blocks of both sides are named, so the plan covers what must go as well as
    // what must come, and not just blocks that differ.
    const ids = new Set([...current.blocks, ...target.blocks].map((block) => block.id))
    const { expectedBlocks: _, expectedUnits: __, collections, ...plan } = planDocumentRestore(target, current, ids)
    const { comments, revisions } = collections ?? {}
    const { receipt } = session.request<'execute'>({
      op: 'execute',
      commands: [
        {
          type: 'document.restore',
          plan: {
            ...plan,
            collections: {
              ...(comments && { comments: { ...comments, expected: [] } }),
              ...(revisions && { revisions: { ...revisions, expected: [] } }),
            },
          },
        },
      ],
      loadTime: true,
    })
    // A failed command is reported in its receipt. Without this check the save below would go on
    // after a restore that did not succeed.
    if (receipt.error) throw errorOf(receipt.error)
    session.request<'prepareDetachedExport'>({ op: 'prepareDetachedExport' })
    const { bytes } = session.saveWithReceipt()
    throwIfAborted(signal, operation)
    const file = includeHeaderFooter ? bytes : session.binary('omitHeaderFooter', {}, bytes).bytes
    return new Blob([file], { type: DOCX_MIME_TYPE })
  } finally {
    session.close()
  }
}

/** The document as if it had only these blocks, with what belongs to them. */
function partOf(
  document: WordDocument,
  blocks: readonly WordBlock[],
  fileName: string,
  keepsHeaderFooter: boolean,
): WordDocument {
  const ids = new Set<string>()
  walkBlocks(blocks, (block) => ids.add(block.id))
  const has = (id: string | undefined) => id !== undefined && ids.has(id)
  // Finds the section that the first chosen block stands in. For p1, break, p2 with p2 chosen, the
  // index is 2, the slice holds three blocks, and the search from its end meets the break. New
  // blocks that aren't in the document give -1, hence an empty slice and the document's first
  // section.
  const first = document.blocks.findIndex((block) => ids.has(block.id))
  const inForce = document.blocks.slice(0, first < 0 ? 0 : first + 1).findLast((block) => block.type === 'sectionBreak')
    ?.section.id
  const withoutMargins = (section: WordSection): WordSection => {
    const { watermark: _, header: __, footer: ___, ...rest } = section
    return keepsHeaderFooter
      ? {
          ...rest,
          ...(section.header && { header: section.header }),
          ...(section.footer && { footer: section.footer }),
        }
      : rest
  }
  const sectionById = new Map(document.sections.map((section) => [section.id, withoutMargins(section)]))
  const opening = sectionById.get(inForce ?? '') ?? withoutMargins(document.sections[0]!)
  const commented = collectCommentAnchors(blocks)
  const kept = blocks.map((block) =>
    block.type === 'sectionBreak' ? { ...block, section: sectionById.get(block.section.id) ?? block.section } : block,
  )
  // The section list must follow the breaks that are left. When the first chosen block is itself a
  // break, its section is already the opening one, so it is filtered out here to avoid listing it
  // twice.
  const breaks = kept.flatMap((block) => (block.type === 'sectionBreak' ? [block.section] : []))
  return {
    ...document,
    blocks: kept,
    sections: [opening, ...breaks.filter(({ id }) => id !== opening.id)],
    contentControls: document.contentControls
      .filter(({ blockIds, inlineNodeId }) => inlineNodeId !== undefined || blockIds?.some(has))
      .map((control) => ({
        ...control,
        ...(control.blockIds && { blockIds: control.blockIds.filter(has) }),
        ...(control.rootBlockIds && { rootBlockIds: control.rootBlockIds.filter(has) }),
      })),
    comments: document.comments.filter(({ id }) => commented.has(id)),
    revisions: document.revisions.filter(({ blockId }) => has(blockId)),
    metadata: { ...document.metadata, documentName: fileName },
  }
}
