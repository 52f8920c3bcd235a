import { type TextRange, tracksChanges, type WordDocument, type WordPosition } from '@/word/model'
import type { WordEditorController } from '../../session'
import { boundedJson } from './bounded-json'

/** A document's text by paragraphs, and all the rest of it. */
interface RebaseSignature {
  readonly structure: string
  readonly paragraphs: ReadonlyMap<string, string>
}

const MOST_CHARACTERS = 1_000_000
const MOST_REVISIONS = 4

function rebaseSignature(document: WordDocument): RebaseSignature | undefined {
  const { revision: _, authorIdentities: __, blocks: body, ...rest } = document
  const blocks = body.map((block) => {
    if (block.type !== 'paragraph' || block.children.some(({ type }) => type !== 'text')) return block
    const { children: ___, ...paragraph } = block
    return paragraph
  })
  const structure = boundedJson({ ...rest, blocks }, MOST_CHARACTERS)
  if (structure === undefined) return undefined
  let room = MOST_CHARACTERS - structure.length
  const paragraphs = new Map<string, string>()
  for (const block of body) {
    if (block.type !== 'paragraph') continue
    const text = boundedJson(block, room)
    if (text === undefined) return undefined
    room -= text.length
    paragraphs.set(block.id, text)
  }
  return { structure, paragraphs }
}

interface WriteCommand {
  readonly type: string
  readonly [field: string]: unknown
}

/** The paragraph that a plain edit of text stays in; nothing for any other command. */
function touchedParagraph({ type, at, text, range }: WriteCommand): string | undefined {
  if (type === 'text.insert') {
    return typeof text === 'string' && !/[\r\n]/.test(text) ? (at as WordPosition | undefined)?.blockId : undefined
  }
  if (type !== 'text.delete' && type !== 'text.format' && type !== 'text.clearFormatting') return undefined
  const { anchor, focus } = (range ?? {}) as Partial<TextRange>
  return anchor?.blockId === focus?.blockId ? anchor?.blockId : undefined
}

/**
 * Lets a change that was planned at an older revision run now, when nothing but the text of other paragraphs has changed
 * since. It knows the revisions that callers have read.
 */
export class RevisionRebaseTracker {
  private readonly signatures = new Map<number, RebaseSignature>()
  private readonly declined = new WeakSet<WordDocument>()

  observe(document: WordDocument): void {
    const { revision } = document
    if (this.signatures.has(revision) || this.declined.has(document)) return
    const signature = rebaseSignature(document)
    if (!signature) return void this.declined.add(document)
    this.signatures.set(revision, signature)
    if (this.signatures.size > MOST_REVISIONS) this.signatures.delete(this.signatures.keys().next().value!)
  }

  /** The revision to check the change against: the current one when it is sure to mean the same there. */
  resolve(baseRevision: number, document: WordDocument, commands: readonly WriteCommand[]): number {
    if (baseRevision >= document.revision || tracksChanges(document)) return baseRevision
    const touched = commands.map(touchedParagraph)
    const known = this.signatures.get(baseRevision)
    if (!known || touched.length === 0 || touched.some((id) => !id)) return baseRevision
    const current = rebaseSignature(document)
    const isSame =
      current?.structure === known.structure &&
      touched.every((id) => known.paragraphs.has(id!) && known.paragraphs.get(id!) === current.paragraphs.get(id!))
    return isSame ? document.revision : baseRevision
  }

  clear(): void {
    this.signatures.clear()
  }
}

const trackers = new WeakMap<WordEditorController, RevisionRebaseTracker>()

/** One for all who work on the same document. */
export function revisionRebaseOf(controller: WordEditorController): RevisionRebaseTracker {
  const known = trackers.get(controller)
  if (known) return known
  const tracker = new RevisionRebaseTracker()
  trackers.set(controller, tracker)
  controller.subscribeView(({ type }) => {
    if (type === 'loaded' || type === 'history' || type === 'saved' || type === 'system') tracker.clear()
  })
  return tracker
}
