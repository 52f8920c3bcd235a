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

test.each<[string, string, number, string[], string[]]>([
  ['typing', 'x1', 3, ['a', 'b'], ['onex1', 'two']],
  ['a paragraph break', '{Enter}', 1, ['o'], ['o', 'ne', 'two']],
])('%s', async (_, keys, offset, __, expected) => {
  const { caret, texts, shown } = await mountCanvas(paragraphs('one', 'two'))
  await caret('p0', offset)
  await userEvent.keyboard(keys)
  expect(texts()).toEqual(expected)
  expect(shown()).toEqual(expected)
})
