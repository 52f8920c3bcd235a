/*
 * Copies how one element looks onto others in two ways. The painter puts its source and letter
 * format into the gesture tool, while copying a look remembers an element for a later paste. Both
 * memories are weak maps keyed by the editor, so they keep no closed editor alive and one editor
 * never gives its look to another.
 */
import type { PptxElement } from '../../model'
import type { PresentationEditor } from '../editor-context'
import { letterFormat } from '../text/text-formats'
import { deckCommands, hasSlide, isUnlocked, isWritable, selects } from './conditions'

/** The letters whose format was taken by the first click of a double click. */
const takenLetters = new WeakMap<PresentationEditor, ReturnType<typeof letterFormat>>()

/** What is clicked next looks the same; when it is kept, all that is clicked until Escape. */
export function takeFormat(editor: PresentationEditor, isKept: boolean): void {
  const { selection, gestures, text, formats } = editor
  const [source] = selection.elements.value
  // A plain click while the painter is in hand puts it away. With isKept the tool is set anew
  // instead of cleared.
  const isOn = gestures.tool.value?.kind === 'painter' && !isKept
  const { value: range } = text.range
  const hasLetters = range && (range.from.paragraph !== range.to.paragraph || range.from.offset !== range.to.offset)
  // The first click ends text editing, so by the next one there may be no range left to read.
  // Those clicks fall back on the letters kept then, while a fresh start without marked letters
  // forgets them.
  const taken = isKept || isOn ? takenLetters.get(editor) : undefined
  const letters = hasLetters ? letterFormat(formats.run.value) : taken
  if (letters) takenLetters.set(editor, letters)
  else takenLetters.delete(editor)
  text.end()
  gestures.tool.value =
    source && !isOn ? { kind: 'painter', source, ...(letters && { letters }), ...(isKept && { isKept }) } : undefined
}

/** Whose look is given to what is selected next. */
const lookSources = new WeakMap<PresentationEditor, PptxElement>()

export const lookCommands = deckCommands(
  {
    'format.painter': {
      text: 'pptx.command.formatPainter',
      hint: 'pptx.command.formatPainterHint',
      icon: 'format-painter',
      can: [isWritable, selects(1), isUnlocked],
      isOn: ({ gestures }) => gestures.tool.value?.kind === 'painter',
      run: (editor) => takeFormat(editor, false),
    },
    'format.copyLook': {
      text: 'pptx.command.copyLook',
      keys: ['Ctrl+Shift+C'],
      can: [hasSlide, selects(1)],
      run: (editor) => void lookSources.set(editor, editor.selection.elements.value[0]!),
    },
    'format.pasteLook': {
      text: 'pptx.command.pasteLook',
      keys: ['Ctrl+Shift+V'],
      can: [isWritable, selects(1), isUnlocked, (editor) => lookSources.has(editor) || 'pptx.cannot.noLook'],
      // The last condition above has found a source by now, hence the assertion.
      run(editor) {
        const sourceElement = lookSources.get(editor)!
        editor.runOnSelection(({ slideId, elementIds: targetElementIds }) => [
          { type: 'applyElementFormat', slideId, sourceElement, targetElementIds },
        ])
      },
    },
  },
  { isUnlisted: true },
)
