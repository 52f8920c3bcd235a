import { isEqual } from '@/schema'
import { paragraphsOf, paragraphText, type WordDocument } from '@/word/model'
import type { TransactionOptions, WordEditorController } from '../../session'
import { refusal } from '../errors'
import { readableDocument, redacted, sensitiveBlockIds, withHiddenTexts } from '../reading/sensitive-blocks'

/**
 * Protected text stays where it can't be read, whichever commands an application finds for it. What it asks for is tried
 * first on a copy of the document that has a mark in place of each protected letter: where marks come to stand in what
 * can be read, the letters would have stood, too.
 */

const [CAPITALS, SMALL, LETTERS] = [0x2c00, 0x2c30, 47]

/**
 * Letters become those of an old script that hardly any document has, capitals as such, and all else signs of no script.
 * Equal texts stay equal, so that lists and fields still find what they repeat.
 */
function markOf(sign: string): string {
  const small = sign.toLowerCase()
  if (small === sign.toUpperCase()) return String.fromCharCode(0xe000 + (sign.charCodeAt(0) % 0x1000))
  return String.fromCharCode((sign === small ? SMALL : CAPITALS) + (small.charCodeAt(0) % LETTERS))
}
const MARKS = /[\u2c00-\u2c5f\ue000-\uefff]/

/** The document with marks in place of what is hidden; nothing when it hides nothing. */
export function maskHiddenText(document: WordDocument): WordDocument | undefined {
  if (sensitiveBlockIds(document).size === 0) return undefined
  return withHiddenTexts(document, (text) => text.replace(/[^\s\ufffc]/g, markOf))
}

/** Whether a mark stands anywhere but in what is hidden. */
function showsMarks(document: WordDocument): boolean {
  const hidden = sensitiveBlockIds(document)
  const shows = (value: unknown): boolean => {
    if (typeof value === 'string') return MARKS.test(value)
    if (Array.isArray(value)) return value.some(shows)
    if (typeof value !== 'object' || value === null) return false
    const { id } = value as { readonly id?: unknown }
    return !(typeof id === 'string' && hidden.has(id)) && Object.values(value).some(shows)
  }
  return shows(readableDocument(document))
}

/** What a plan for the masked document failed with, unless it quotes what is hidden. */
export function withoutHiddenText(error: unknown): unknown {
  const { message, details } = error as { readonly message?: unknown; readonly details?: unknown }
  return MARKS.test(JSON.stringify([message, details])) ? uncovers() : error
}

const uncovers = () => refusal('PermissionDenied', 'This would uncover protected content.')

const protectedControls = ({ contentControls }: WordDocument) =>
  contentControls.filter(({ binding }) => binding?.sensitive).map(({ id }) => id)

/** Controls that are still there without their protection. */
function losesProtection(before: WordDocument, after: WordDocument): boolean {
  const kept = new Set(protectedControls(after))
  const isThere = new Set(after.contentControls.map(({ id }) => id))
  return protectedControls(before).some((id) => isThere.has(id) && !kept.has(id))
}

const visibleTexts = (document: WordDocument) => {
  const hidden = sensitiveBlockIds(document)
  return paragraphsOf(document).map((paragraph) => (hidden.has(paragraph.id) ? redacted : paragraphText(paragraph)))
}

/**
 * Refuses commands by which hidden text could be read. `plan` gives what they make of the document, or fails as they
 * would; `rehearse` runs them on the masked one, for which they were planned anew.
 */
export function guardHiddenText(before: WordDocument, plan: () => WordDocument, rehearse: () => WordDocument): void {
  const after = plan()
  let masked
  try {
    masked = rehearse()
  } catch {
    // They only work with what is hidden, and so would tell of it.
    throw uncovers()
  }
  const [shown, others] = [visibleTexts(after), visibleTexts(masked)]
  const isSame = shown.length === others.length && shown.every((text, index) => text === others[index])
  if (!isSame || showsMarks(masked) || losesProtection(before, after)) throw uncovers()
}

/** Refuses a step through the history that takes protection away, or that moves text out of it. */
export function guardHistoryStep(
  controller: WordEditorController,
  direction: 'undo' | 'redo',
  transaction: TransactionOptions,
): void {
  const step = controller.nextStep(direction, transaction)
  if (!step) return
  const [from, to] = direction === 'undo' ? [step.after, step.before] : [step.before, step.after]
  if (!isEqual(from.documentProtection, to.documentProtection)) {
    throw refusal('PermissionDenied', 'Only people protect documents and lift their protection.')
  }
  const current = controller.getDocument()
  const hidden = sensitiveBlockIds(current)
  if (hidden.size === 0) return
  const hiddenThen = sensitiveBlockIds(to)
  const old = new Map(paragraphsOf(from).map((paragraph) => [paragraph.id, paragraph]))
  const changed = paragraphsOf(to).filter((paragraph) => old.get(paragraph.id) !== paragraph)
  const left = new Set(paragraphsOf(to).map(({ id }) => id))
  const isUncovered = paragraphsOf(to).some(({ id }) => hidden.has(id) && !hiddenThen.has(id))
  const gives =
    paragraphsOf(from).some(({ id }) => hidden.has(id) && !left.has(id)) ||
    changed.some(({ id }) => hidden.has(id) && hiddenThen.has(id))
  const takes = changed.some((paragraph) => {
    const before = old.get(paragraph.id)
    return !hiddenThen.has(paragraph.id) && (!before || paragraphText(before) !== paragraphText(paragraph))
  })
  if (isUncovered || losesProtection(current, to) || (gives && takes)) throw uncovers()
}
