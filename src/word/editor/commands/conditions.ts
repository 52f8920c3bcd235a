import { type Command, type CommandFacts, commandTables, type Condition } from '@/ui/commands'
import { fieldAround, isFormOnly } from '@/word/model'
import type { WordEditorSnapshot } from '@/word/session'
import type { DocxEditorController } from '../editor-context'
import { isCollapsed } from '../formatting/text-formatting'

/** Makes tables of the Word editor's commands. */
export const wordCommands = /* @__PURE__ */ commandTables<DocxEditorController>()

export type WordFacts = CommandFacts<DocxEditorController>
export type WordCommand = Command<DocxEditorController>
export type WordCondition = Condition<DocxEditorController>

/** What a command does to the text, which has the keyboard again afterwards. */
export const inText = (run: (editor: DocxEditorController) => unknown) => (editor: DocxEditorController) => {
  const done = run(editor)
  editor.focusDocument()
  return done
}

/** The document, or the note or text box that is typed in. */
export const typedIn = ({ textRegion, snapshot }: DocxEditorController): WordEditorSnapshot =>
  textRegion.value?.snapshot.value ?? snapshot.value

export const isLoaded: WordCondition = ({ loading }) => !loading.value || 'docx.cannot.loading'

export const isWritable: WordCondition = ({ readonlySurface }) => !readonlySurface.value || 'docx.cannot.readOnly'

/** Protected documents may take comments only. */
export const takesText: WordCondition = (editor) => {
  const can = isWritable(editor)
  return can === true ? !editor.isTextProtected.value || 'docx.status.protectedEditBlocked' : can
}

/** Of a form only the fields take words, and these a look. */
export const takesWords: WordCondition = (editor) => {
  const { document, selection } = editor.snapshot.value
  return (isFormOnly(document) && selection && fieldAround(document, selection) ? isWritable : takesText)(editor)
}

/** Notes and text boxes take words, but no breaks, objects or notes. */
export const isInBody: WordCondition = ({ isInBody: isIn, textRegion }) =>
  isIn.value || (textRegion.value ? 'docx.cannot.notHere' : 'docx.cannot.noSelection')

export const isInBodyOrNote: WordCondition = (editor) =>
  (editor.openNote.value !== undefined && editor.textRegion.value !== undefined) || isInBody(editor)

/** There is text to work on: at the caret, selected, or chosen by its style. */
export const isAtText: WordCondition = (editor) => {
  const { selection } = typedIn(editor)
  const isText = selection && selection.kind !== 'object'
  return isText || editor.styles.state.styleSelectionBlockIds.value.length > 0 || 'docx.cannot.noSelection'
}

/** The same, or text boxes and shapes are selected that say something. */
export const isAtLetters: WordCondition = (editor) => editor.shapeTextFormat.value !== undefined || isAtText(editor)

export const selectsSomething: WordCondition = (editor) => {
  const { selection } = typedIn(editor)
  const isEmpty = !selection || ((selection.kind ?? 'text') === 'text' && isCollapsed(selection))
  return !isEmpty || 'docx.cannot.nothingSelected'
}

export const hasPanel =
  (id: Parameters<DocxEditorController['hasDockPanel']>[0]): WordCondition =>
  ({ hasDockPanel }) =>
    hasDockPanel(id) || 'docx.cannot.panel'

/** Hosts may do without references. */
export const hasReferences: WordCondition = ({ props }) => props.references !== false || 'docx.cannot.references'
