import type { DocxCommand, WordSelection } from '@/word/model'
import type { HistoryEntry, WordTransaction } from '../model'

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
  const [last, first] = [old.commands.at(-1), now.commands[0]]
  if (!last || !first || now.commands.length !== 1) return false
  const note = editedNote(first)
  if (note) return note === editedNote(last)
  return (
    first.type === 'text.insert' &&
    last.type === 'text.insert' &&
    !first.text.includes('\n') &&
    !last.text.includes('\n') &&
    first.at.blockId === last.at.blockId &&
    first.at.offset === last.at.offset + last.text.length &&
    isCollapsed(previous.afterSelection) &&
    isCollapsed(next.beforeSelection)
  )
}

const editedNote = (command: DocxCommand) =>
  command.type === 'footnote.edit'
    ? `footnote ${command.footnoteId}`
    : command.type === 'endnote.edit'
      ? `endnote ${command.endnoteId}`
      : undefined

const isCollapsed = (selection: WordSelection | null) =>
  selection !== null &&
  selection.anchor.blockId === selection.focus.blockId &&
  selection.anchor.offset === selection.focus.offset

/** Two steps as one, with the newer one's name. */
export function mergeEntries(previous: HistoryEntry, next: HistoryEntry): HistoryEntry {
  const [old, now] = [previous.transaction, next.transaction]
  const transaction: WordTransaction = {
    ...now,
    baseRevision: old.baseRevision,
    commands: [...old.commands, ...now.commands],
    intents: [...old.intents, ...now.intents],
    affectedNodeIds: [...new Set([...old.affectedNodeIds, ...now.affectedNodeIds])],
    beforeSelection: previous.beforeSelection,
  }
  return {
    ...next,
    before: previous.before,
    beforeSelection: previous.beforeSelection,
    transaction,
    kernelSteps: previous.kernelSteps + next.kernelSteps,
  }
}
