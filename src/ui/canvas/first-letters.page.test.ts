/*
 * Drives useFirstLetters with input method events sent through the browser's DevTools protocol, to
 * check that finished words arrive whole and for the right selection. Each test mounts a focusable
 * stage whose type port records what it gets, and focuses it before composing, since the input
 * goes to what has the focus.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { cdp } from 'vitest/browser'
import { defineComponent, h, ref } from 'vue'
import { useFirstLetters } from './first-letters'

/**
 * Shows an unfinished word with the caret behind it; Input.insertText then commits it.
 */
const compose = (text: string) =>
  cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })

test('each word that an input method makes on a selected shape arrives whole', async () => {
  const words: string[] = []
  const Stage = defineComponent({
    setup() {
      const stage = ref<HTMLElement | null>(null)
      useFirstLetters({
        stage,
        canType: () => true,
        place: () => stage.value?.getBoundingClientRect(),
        type: (text) => words.push(text),
      })
      return () => h('div', { ref: stage, tabindex: 0 })
    },
  })
  const stage = mount(Stage, { attachTo: document.body })
  ;(stage.element as HTMLElement).focus()
  // Several words in a row show that nothing of one, neither text nor caret, is left to spoil the
  // next.
  for (const word of ['靴を', '脱ぐ', '待つ']) {
    await compose('く')
    await compose('くつ')
    await compose(word)
    await cdp().send('Input.insertText', { text: word })
    // The word is handed over in a timer after the composition has ended, so it has to be waited
    // for.
    await expect.poll(() => words.at(-1)).toBe(word)
  }
  // The polls look at the last word only; this also rules out halves and doubles before it.
  expect(words).toEqual(['靴を', '脱ぐ', '待つ'])
  stage.unmount()
})

test('a word that ends because something else is pressed belongs to what was selected before', async () => {
  const selected = ref('jar')
  const words: string[] = []
  const Stage = defineComponent({
    setup() {
      const stage = ref<HTMLElement | null>(null)
      useFirstLetters({
        stage,
        canType: () => true,
        place: () => stage.value?.getBoundingClientRect(),
        // Reads the selection at the moment of the handover, which is what this test is about.
        type: (text) => words.push(`${selected.value}: ${text}`),
      })
      return () => h('div', { ref: stage, tabindex: 0, onPointerdown: () => (selected.value = 'lid') }, 'Lid')
    },
  })
  const stage = mount(Stage, { attachTo: document.body })
  ;(stage.element as HTMLElement).focus()
  await compose('瓶')
  // On a busy page the press is there before any timer ends.
  ;(stage.element as unknown as { editContext: EventTarget }).editContext.addEventListener('compositionend', () => {
    // The hook's own listener was added earlier, so its timer is already set while this loop holds
    // the page for 200 ms.
    for (const end = performance.now() + 200; performance.now() < end;);
  })
  const { x, y } = stage.element.getBoundingClientRect()
  const mouse = { x: x + 2, y: y + 2, button: 'left', clickCount: 1 } as const
  // Sent without waiting for one another, so that the press can arrive during the loop.
  await Promise.all([
    cdp().send('Input.insertText', { text: '瓶' }),
    cdp().send('Input.dispatchMouseEvent', { type: 'mousePressed', ...mouse }),
    cdp().send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...mouse }),
  ])
  await expect.poll(() => [words, selected.value]).toEqual([['jar: 瓶'], 'lid'])
  stage.unmount()
})
