import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { cdp } from 'vitest/browser'
import { defineComponent, h, ref } from 'vue'
import { useFirstLetters } from './first-letters'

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
  for (const word of ['靴を', '脱ぐ', '待つ']) {
    await compose('く')
    await compose('くつ')
    await compose(word)
    await cdp().send('Input.insertText', { text: word })
    await expect.poll(() => words.at(-1)).toBe(word)
  }
  expect(words).toEqual(['靴を', '脱ぐ', '待つ'])
  stage.unmount()
})
