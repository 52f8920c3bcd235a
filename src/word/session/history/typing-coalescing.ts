import type { DocxCommand, WordDocument, WordPosition, WordSelection } from '@/word/model'
import type { HistoryEntry, WordTransaction } from '../model'
import { survivingSelection } from '../transactions/surviving-selection'

const PAUSE_MS = 750

export const historyEntryKey = ({ transaction: { id, revision } }: Pick<HistoryEntry, 'transaction'>) =>
  `${id}@${revision}`

/** Whether typing goes on where the step before it stopped, so that one undo takes back both. */
export function shouldCoalesceTyping(
  previous: HistoryEntry | undefined,
  next: HistoryEntry,
  savedEntryKeys: ReadonlySet<string>,
): boolean {
  if (!previous || savedEntryKeys.has(historyEntryKey(previous))) return false
  const [old, now] = [previous.transaction, next.transaction]
  if (old.source !== 'user' || now.source !== 'user' || now.timestamp - old.timestamp > PAUSE_MS) return false
  const text = now.commands.length === 1 ? editedText(now.commands[0]!) : undefined
  if (previous.after.trackChanges !== next.before.trackChanges) return false
  if (text) return text === editedText(old.commands.at(-1)!)
  const [end, first] = [endOfTyped(old.commands), typedText(now.commands)]
  return (
    first !== undefined &&
    first === now.commands[0] &&
    end !== undefined &&
    !first.text.includes('\n') &&
    isCollapsed(previous.afterSelection) &&
    isCollapsed(next.beforeSelection) &&
    goesOnAt(first.at, end, previous.after, next.before)
  )
}

/** Where typing goes on in the same line. */
function endOfTyped(commands: readonly DocxCommand[]): WordPosition | undefined {
  const typed = typedText(commands)
  if (typed) return typed.text.includes('\n') ? undefined : { ...typed.at, offset: typed.at.offset + typed.text.length }
  // The first letter in a field takes the place of what that asks for, in older forms by coming in behind it.
  const [filled, ...others] = commands
  const caret = others.pop()
  const isFilled = filled?.type === 'contentControl.data.set' || filled?.type === 'text.insert'
  if (!isFilled || caret?.type !== 'selection.set' || others.some(({ type }) => type !== 'text.delete'))
    return undefined
  return caret.selection?.focus
}

/** Whether a place is the end of what was typed before: others may have moved it. */
function goesOnAt(place: WordPosition, end: WordPosition, before: WordDocument, after: WordDocument): boolean {
  if (before === after) return place.blockId === end.blockId && place.offset === end.offset
  const now = survivingSelection({ kind: 'text', anchor: end, focus: end }, before, after, { followsText: true })
  return place.blockId === now?.focus.blockId && place.offset === now.focus.offset
}

/** What was typed last. Letters may bring their format along. */
function typedText(commands: readonly DocxCommand[]): DocxCommand<'text.insert'> | undefined {
  const index = commands.findLastIndex(({ type }) => type === 'text.insert')
  const typed = commands[index]
  if (typed?.type !== 'text.insert') return undefined
  const { at, text } = typed
  const belongs = commands.slice(index + 1).every((command) => {
    if (command.type !== 'text.format') return command.type === 'selection.set'
    const { anchor, focus } = command.range
    return anchor.blockId === at.blockId && anchor.offset === at.offset && focus.offset === at.offset + text.length
  })
  return belongs ? typed : undefined
}

/** The note or text box that was typed in. */
function editedText(command: DocxCommand): string | undefined {
  if (command.type === 'footnote.edit') return `footnote ${command.footnoteId}`
  if (command.type === 'endnote.edit') return `endnote ${command.endnoteId}`
  const isTyped = command.type === 'drawing.element.update' && command.changes.textBlocks
  return isTyped ? `${command.drawingId} ${command.elementId}` : undefined
}

const isCollapsed = (selection: WordSelection | null) =>
  selection !== null &&
  selection.anchor.blockId === selection.focus.blockId &&
  selection.anchor.offset === selection.focus.offset

/** Two steps as one, with the newer one's name. It stays the work of whoever began it. */
export function mergeEntries(previous: HistoryEntry, next: HistoryEntry): HistoryEntry {
  const [old, now] = [previous.transaction, next.transaction]
  const transaction: WordTransaction = {
    ...now,
    source: old.source,
    actorId: old.actorId,
    baseRevision: old.baseRevision,
    commands: [...old.commands, ...now.commands],
    intents: [...old.intents, ...now.intents],
    affectedNodeIds: [...new Set([...old.affectedNodeIds, ...now.affectedNodeIds])],
    beforeSelection: previous.beforeSelection,
  }
  return {
    ...next,
    ...(previous.continuedId !== undefined && { continuedId: previous.continuedId }),
    ...(previous.isDivided && { isDivided: true }),
    before: previous.before,
    beforeSelection: previous.beforeSelection,
    transaction,
    kernelSteps: previous.kernelSteps + next.kernelSteps,
  }
}
