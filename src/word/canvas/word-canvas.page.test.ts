import { expect, onTestFinished, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { createApp, defineComponent, h, nextTick, shallowRef } from 'vue'
import { createParagraph, paragraphText, paragraphsOf, type WordBlock } from '@/word/model'
import { createBlankDocument } from '@/word/model'
import { WordEditorController } from '@/word/session'
import { WordCanvas } from '.'

/** A canvas with a controller behind it, as an editor has it. */
async function mountCanvas(blocks: readonly WordBlock[], props: object = {}) {
  const controller = new WordEditorController({ document: { ...createBlankDocument(''), blocks } })
  await controller.ready()
  const snapshot = shallowRef(controller.getSnapshot())
  const release = controller.subscribeView((event) => (snapshot.value = event.snapshot))
  const events: [string, ...unknown[]][] = []
  const App = defineComponent(() => () => {
    const { document, selection } = snapshot.value
    return h(WordCanvas, {
      document,
      selection,
      style: 'height: 600px',
      onWrite: (commands) => void controller.transact(commands),
      onSelectionChange: (next) => next && controller.execute({ type: 'selection.set', selection: next }),
      onObjectSelect: (...payload) => events.push(['objectSelect', ...payload]),
      ...props,
    })
  })
  const element = document.body.appendChild(document.createElement('div'))
  element.style.width = '1000px'
  const app = createApp(App)
  app.mount(element)
  await nextTick()
  onTestFinished(() => {
    app.unmount()
    element.remove()
    release()
    controller.dispose()
  })
  const host = element.querySelector<HTMLElement>('[role=textbox]')!
  const caret = async (blockId: string, offset: number, end = offset) => {
    host.focus()
    const selection = { anchor: { blockId, offset }, focus: { blockId, offset: end } }
    controller.execute({ type: 'selection.set', selection })
    await nextTick()
  }
  return {
    controller,
    events,
    host,
    caret,
    texts: () => paragraphsOf(controller.getDocument()).map(paragraphText),
    focus: () => controller.getSelection()?.focus,
    shown: () => [...host.querySelectorAll('.qrn-kit-docx-word-paragraph')].map((one) => one.textContent),
  }
}

const paragraphs = (...texts: string[]) => texts.map((text, index) => createParagraph(`p${index}`, text))

type Place = readonly [paragraph: number, offset: number]

test.each<[string, keys: string, from: Place, texts: string[], to: Place]>([
  ['letters', 'x1', [0, 3], ['onex1', 'two', 'three'], [0, 5]],
  ['a new paragraph', '{Enter}x', [0, 1], ['o', 'xne', 'two', 'three'], [1, 1]],
  ['a line break', '{Shift>}{Enter}{/Shift}x', [0, 3], ['one\nx', 'two', 'three'], [0, 5]],
  ['deletion', '{Backspace}', [0, 2], ['oe', 'two', 'three'], [0, 1]],
  ['deletion at the start joins', '{Backspace}', [1, 0], ['onetwo', 'three'], [0, 3]],
  ['deletion at the end joins', '{Delete}', [0, 3], ['onetwo', 'three'], [0, 3]],
  ['deletion of a word', '{Control>}{Backspace}{/Control}', [2, 5], ['one', 'two', ''], [2, 0]],
  ['all of it replaced', '{Control>}a{/Control}new', [1, 1], ['new'], [0, 3]],
  [
    'a range over paragraphs replaced',
    '{Shift>}{ArrowRight}{ArrowRight}{ArrowRight}{/Shift}x',
    [0, 2],
    ['onxwo', 'three'],
    [0, 3],
  ],
  ['arrows', '{ArrowDown}{ArrowRight}{ArrowRight}x', [0, 2], ['one', 'two', 'xthree'], [2, 1]],
  ['ends of the line', '{End}x{Home}y', [1, 1], ['one', 'ytwox', 'three'], [1, 1]],
  ['ends of the document', '{Control>}{End}{/Control}x', [0, 0], ['one', 'two', 'threex'], [2, 6]],
  ['a symbol', '(c) ', [0, 3], ['one© ', 'two', 'three'], [0, 5]],
  ['quotes', '"a"', [1, 0], ['one', '“a”two', 'three'], [1, 3]],
  ['a tab', '{Tab}x', [0, 0], ['\txone', 'two', 'three'], [0, 2]],
])('%s', async (_, keys, [paragraph, offset], expected, [last, end]) => {
  const { caret, controller, texts, shown, focus } = await mountCanvas(paragraphs('one', 'two', 'three'))
  await caret(`p${paragraph}`, offset)
  await userEvent.keyboard(keys)
  await nextTick()
  expect(texts()).toEqual(expected)
  expect(shown()).toEqual(expected.map((text) => text.replace(/[\n\t]/g, '')))
  expect(focus()).toEqual({ blockId: paragraphsOf(controller.getDocument())[last]!.id, offset: end })
})
