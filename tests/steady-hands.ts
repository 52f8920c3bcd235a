import { type Locator, page, userEvent } from 'vitest/browser'

const STEADY = Symbol.for('steady hands')
const known = userEvent as typeof userEvent & { [STEADY]?: boolean }

/** Waits until an element stays where it is: texts move until their fonts are there and all is laid out. */
async function untilItRests(locator: Locator): Promise<void> {
  let last = ''
  for (let frames = 0; frames < 3;) {
    await document.fonts.ready
    await new Promise(requestAnimationFrame)
    const { x, y, width, height } = (await locator.findElement()).getBoundingClientRect()
    const place = [x, y, width, height].join()
    frames = place === last ? frames + 1 : 0
    last = place
  }
}

// Files share their page, so once is enough.
if (!known[STEADY]) {
  known[STEADY] = true

  // With `force`, Playwright doesn't wait for that. Two presses need it: what the first one brings over the words, such as
  // the handles of what is selected now, Playwright would take for something else that the second one hits.
  const locators = Object.getPrototypeOf(page.elementLocator(document.body)) as Locator
  for (const name of ['click', 'dblClick', 'tripleClick'] as const) {
    const press = locators[name]
    locators[name] = async function (this: Locator, options) {
      const force = options?.force || name !== 'click'
      if (force) await untilItRests(this)
      await press.call(this, force ? { ...options, force } : options)
    }
  }

  // What a test types at once is typed in one go, also where seconds pass between its letters: one undo takes it back.
  let began: number | undefined
  let isTyping = false
  const { keyboard } = userEvent
  userEvent.keyboard = async (text) => {
    began = undefined
    isTyping = true
    try {
      await keyboard(text)
    } finally {
      isTyping = false
    }
  }
  for (const type of ['keydown', 'keypress']) {
    const note = (event: Event) => {
      if (!isTyping || !event.isTrusted) return
      // Some tests stop the date.
      began ??= Date.now()
      Object.defineProperty(event, 'timeStamp', { value: performance.now() - (Date.now() - began) })
    }
    window.addEventListener(type, note, { capture: true, passive: true })
  }
}
