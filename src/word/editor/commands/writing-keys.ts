import type { DocxEditorController } from '../editor-context'

type Writing = (editor: DocxEditorController) => void

/** With Ctrl or Cmd, as in other word processors. */
const KEYS: Readonly<Record<string, Writing>> = {
  Enter: (editor) => editor.insertBreak('page'),
  'Shift+Enter': (editor) => editor.insertBreak('column'),
  l: (editor) => editor.selectParagraphAlignment('left'),
  e: (editor) => editor.selectParagraphAlignment('center'),
  r: (editor) => editor.selectParagraphAlignment('right'),
  j: (editor) => editor.selectParagraphAlignment('justify'),
  'Shift+l': (editor) => editor.primaryListAction('bullet'),
  '[': (editor) => stepFontSize(editor, -1),
  ']': (editor) => stepFontSize(editor, 1),
}

function stepFontSize(editor: DocxEditorController, step: 1 | -1) {
  const { fontSizePt } = editor.selectionFormat.value
  const sizes = editor.fontSizeItems.map(({ id }) => Number(id))
  if (fontSizePt === undefined) return
  const next = step > 0 ? sizes.find((size) => size > fontSizePt) : sizes.findLast((size) => size < fontSizePt)
  if (next) editor.applyTextFormat({ fontSizePt: next })
}

/** What a key pressed in the text does to it. Nothing when the key isn't one of these. */
export function writingOfKey(event: KeyboardEvent): Writing | undefined {
  if (!event.ctrlKey && !event.metaKey) return undefined
  const heading = /^Digit([1-3])$/.exec(event.code)?.[1]
  // With AltGr the same keys write a character.
  if (event.altKey && heading && !event.getModifierState('AltGraph')) {
    return (editor) => {
      const { styles } = editor.snapshot.value.document
      const style = styles.find(({ name }) => name.toLowerCase() === `heading ${heading}`)
      if (style) editor.selectParagraphStyle(style.id)
    }
  }
  if (event.altKey) return undefined
  const key = event.key.length === 1 ? event.key.toLowerCase() : event.key
  return KEYS[event.shiftKey ? `Shift+${key}` : key]
}
