/*
 * Defines the insert commands of this module and how a drawing tool is taken up. With a pointer
 * the tool is only stored in `gestures.tool`, for the stage to draw with; by keyboard `takeUp`
 * skips that and has `insert` add the element at once.
 */
import { isByKeys } from '@/ui/shell'
import type { PresentationEditor } from '../editor-context'
import type { StageTool } from '../stage/gestures'
import { deckCommands, hasSlide, isWritable } from './conditions'

export type DrawingTool = Exclude<StageTool, { kind: 'painter' }>

/** A tool that draws on the slide. By keyboard, what it draws comes to the middle of the slide at once. */
export function takeUp(
  { deck, gestures, insert, text }: Pick<PresentationEditor, 'deck' | 'gestures' | 'insert' | 'text'>,
  tool: DrawingTool,
): void {
  // Typing ends first, before a tool is set or something new gets selected.
  text.end()
  const { slideSize: size } = deck.document.value ?? {}
  if (!size || !isByKeys()) {
    gestures.tool.value = tool
    return
  }
  const [x, y] = [size.width / 2, size.height / 2]
  // The line is 160 long, around the middle. A text box begins at the point it is given and is
  // usually 240 by 40, hence 120 and 20 off; `draw` centres a shape on its point by itself.
  if (tool.kind === 'line') insert.drawLine(tool, { x: x - 80, y }, { x: x + 80, y })
  else if (tool.kind === 'text') insert.draw(tool, undefined, { x: x - 120, y: y - 20 })
  else insert.draw(tool, undefined, { x, y })
}

export const insertCommands = {
  ...deckCommands({
    'insert.smartArt': {
      text: 'pptx.smartArt.insert',
      icon: 'layout-hierarchy',
      can: [isWritable, hasSlide],
      run: ({ insert, i18n }) => insert.smartArt('default', i18n.value.t('pptx.smartArt.newItem')),
    },
  }),
  ...deckCommands(
    {
      'insert.textBox': {
        text: 'pptx.insert.textBox',
        icon: 'text-box',
        // On while the text tool waits to draw, which is the value `takeUp` sets.
        isOn: ({ gestures }) => gestures.tool.value?.kind === 'text',
        run: (editor) => takeUp(editor, { kind: 'text' }),
      },
      'insert.footer': {
        text: 'pptx.footer.title',
        icon: 'page-setup',
        run: ({ panels }) => void (panels.open.value = 'footer'),
      },
      'insert.equation': {
        text: 'pptx.equation.title',
        icon: 'equation-professional',
        run: ({ panels }) => void (panels.open.value = 'equation'),
      },
    },
    { can: [isWritable, hasSlide], isUnlisted: true },
  ),
}
