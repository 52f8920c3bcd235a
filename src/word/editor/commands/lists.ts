/*
 * Defines the commands for items of a list: change their level, continue or restart the numbering,
 * set a number, or open the designer. Most are a fixed action handed to changeList. Setting a
 * number is different, as it asks the user first and so has to look at the document again
 * afterwards.
 */
import type { TextKey } from '@/ui/base'
import { findParagraph, isListItem } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { inText, takesText, typedIn, type WordCondition, wordCommands, type WordFacts } from './conditions'

/** The caret stands in an item of a list. */
export const isInList: WordCondition = (editor) => {
  // The paragraph at the selection's anchor decides. Only if it has no numbering of its own, or
  // there is no selection, does the list type of the selection's format count.
  const { document, selection } = typedIn(editor)
  const paragraph = selection ? findParagraph(document, selection.anchor.blockId) : undefined
  return !!(paragraph?.numbering ?? editor.selectionFormat.value.listType) || 'docx.cannot.noList'
}
/**
 * Levels count from 0, and a missing level is taken as the first.
 */
const levelOf = ({ selectionFormat }: DocxEditorController) => selectionFormat.value.listLevel ?? 0

/** The number of this item; those behind it go on from there. */
async function setListValue(editor: DocxEditorController): Promise<void> {
  const { tr } = editor
  // Takes one to nine digits, with spaces around them allowed: ' 12 ' passes, while '-1', '1.5'
  // and ten digits fail.
  const isNumber = (text: string) => /^\d{1,9}$/.test(text.trim())
  // Remembers the paragraphs before the question opens, so a selection that moves meanwhile
  // doesn't change which items are meant.
  const asked = editor.selectedParagraphIds()
  const [first] = asked
  const markers = editor.controller.listMarkers(editor.snapshot.value.document, [])
  // The suggested value is the marker's number if it has exactly one run of digits: '(3)' suggests
  // 3. '2.1' has two runs and 'a.' none, so both suggest 1.
  const text = await editor.dialogs.prompt(tr('docx.list.start'), {
    title: tr('docx.list.setValue'),
    value: /^\D*(\d+)\D*$/.exec(markers?.[first!] ?? '')?.[1] ?? '1',
    confirmLabel: tr('docx.dialog.apply'),
    validate: (typed) => (isNumber(typed) ? undefined : tr('docx.list.wholeNumber')),
  })
  // The question may outlive the item, its list, or the right to write.
  if (!text || !isNumber(text) || editor.readonlySurface.value) return
  // Reads the snapshot afresh, since the document may have changed during the wait; paragraphs
  // that are gone or no longer list items drop out.
  const { document } = editor.snapshot.value
  const items = asked.filter((id) => {
    const paragraph = findParagraph(document, id)
    return paragraph && isListItem(paragraph)
  })
  editor.changeList({ action: 'restart', startAt: Number(text) }, items)
}

const change = (text: TextKey, ...[action]: Parameters<DocxEditorController['changeList']>): WordFacts => ({
  text,
  run: inText((editor) => editor.changeList(action)),
})
const shared = { can: [takesText, isInList], isUnlisted: true } as const

/**
 * Promoting needs a level above 0 and demoting one below 8, so items move within levels 0 to 8.
 * Both spread the shared conditions into their own list to keep them.
 */
export const listCommands = wordCommands(
  {
    'format.promoteItem': {
      ...change('docx.paragraph.promoteList', { action: 'promote' }),
      icon: 'indent-decrease',
      can: [...shared.can, (editor) => levelOf(editor) > 0 || 'docx.cannot.firstLevel'],
    },
    'format.demoteItem': {
      ...change('docx.paragraph.demoteList', { action: 'demote' }),
      icon: 'indent-increase',
      can: [...shared.can, (editor) => levelOf(editor) < 8 || 'docx.cannot.lastLevel'],
    },
    'format.continueList': change('docx.list.continue', { action: 'continue' }),
    'format.startList': {
      ...change('docx.list.startNew', { action: 'startNew', startAt: 1 }),
      icon: 'numbered-list',
    },
    'format.restartList': change('docx.list.restart', { action: 'restart', startAt: 1 }),
    'format.listValue': { text: 'docx.list.setValue', run: setListValue },
    'format.designList': { text: 'docx.list.change', run: ({ openListDesigner }) => openListDesigner() },
  },
  shared,
)
