/*
 * Browser tests of typing into the shapes of a diagram on the stage, from the first press to the
 * words that end up on the slide. Each test makes a deck, adds a diagram with an `addSmartArt`
 * action, opens it with `openDeck`, and goes on with clicks and keys. Two places are read: the
 * field that has the caret, found by its `node-typing` class or as the active element, and the
 * paragraphs that are drawn on the stage. Words reach the slide some time after they are typed, so
 * many checks poll, and a step that builds on an earlier one waits for that one first.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { openDeck } from '../editor.fixture'

/** At each pause the diagram is drawn anew. A busy machine would make some while it types. */
function typeWithoutPauses() {
  // Only these two are replaced; intervals, animation frames and the date go on as usual.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Runs when the test is over, whether it passed or failed, so the stopped timeouts do not reach
  // the next test.
  onTestFinished(() => {
    // What waits for its time would never come, and others would wait for it.
    vi.runOnlyPendingTimers()
    // Has to come last: going back to the real timers drops the faked ones that have not run yet.
    vi.useRealTimers()
  })
}

// The size of the letters is compared with the one measured before typing: smaller for the long
// text, still smaller for one long word, and the very same again for a short word.
test('a long text that is typed in a shape of a diagram stays in sight, in smaller letters', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 200 }
  deck.run({
    type: 'addSmartArt',
    slideId: '256',
    layout: 'process1',
    items: [{ text: 'Ask' }, { text: 'Do' }],
    ...box,
  })
  const stage = await openDeck(deck)
  await stage.getByText('Ask').dblClick()
  // Looked up anew at each call, so a field that was replaced meanwhile is not measured by
  // mistake. The search starts at the parent of the stage, which also finds a field that lies
  // beside the stage element.
  const field = () => stage.element().parentElement!.querySelector<HTMLElement>('.qrn-kit-pptx-node-typing')!
  // Until the field is there the query gives null, which the `!` hides from the compiler and
  // `getComputedStyle` would throw on. So this wait comes before the first `size()`.
  await expect.poll(field).toBeTruthy()
  const size = () => parseFloat(getComputedStyle(field()).fontSize)
  const before = size()
  // Only now, when the deck is open and the field is there. From here on no timeout fires by
  // itself, so what follows has to come about while the keys are pressed.
  typeWithoutPauses()
  await userEvent.keyboard('Collect the requirements of all the people')
  expect(size()).toBeLessThan(before)
  // Both heights are rounded to whole pixels, so one pixel more still counts as fitting.
  expect(field().scrollHeight).toBeLessThanOrEqual(field().clientHeight + 1)
  await userEvent.keyboard('{Control>}a{/Control}Preparing')
  expect(size()).toBeLessThan(before)
  // A range measures the letters themselves; the box of the field would say nothing about how they
  // are broken into lines.
  const letters = document.createRange()
  letters.selectNodeContents(field())
  // In one line.
  const { width, height } = letters.getBoundingClientRect()
  // A word in one line is much wider than high: 30 by 100 pixels, for instance, gives 0.3 and
  // passes. Broken into two lines it might be 60 by 55, which gives about 1.1 and fails.
  expect(height / width).toBeLessThan(0.4)
  await userEvent.keyboard('{Control>}a{/Control}Do')
  // Exactly the first size, so letters that have shrunk grow back in full and no rounding adds up
  // on the way.
  expect(size()).toBe(before)
})

test('whoever saves while typing in a shape of a diagram saves the words, and goes on typing', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 200 }
  deck.run({ type: 'addSmartArt', slideId: '256', layout: 'process1', items: [{ text: 'Ask' }], ...box })
  const stage = await openDeck(deck)
  await stage.getByText('Ask').dblClick()
  await expect.poll(() => document.activeElement?.className).toContain('node-typing')
  const heard: string[] = []
  // Listens on the document while the event bubbles, so a key is heard only if nothing between the
  // field and the document has stopped it. Shortcuts handled further out depend on that.
  document.addEventListener('keydown', ({ key }) => heard.push(key))
  await userEvent.keyboard('Plan{Control>}s{/Control}')
  expect(heard).toContain('s')
  // Reads the paragraph drawn on the slide, not the field, so it shows what has been taken over
  // from the typing.
  const written = () => stage.element().querySelector('.qrn-kit-pptx-part p')?.textContent
  await expect.poll(written).toBe('Plan')
  // No click comes before this: the words land behind "Plan" only if saving has left both the
  // focus and the caret in the field.
  await userEvent.keyboard(' ahead{Escape}')
  await expect.poll(written).toBe('Plan ahead')
})

test('words typed in a shape of a diagram are kept at each pause, and steps back lead through them', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 200 }
  deck.run({ type: 'addSmartArt', slideId: '256', layout: 'process1', items: [{ text: 'Ask' }], ...box })
  const stage = await openDeck(deck)
  await stage.getByText('Ask').dblClick()
  await expect.poll(() => document.activeElement?.className).toContain('node-typing')
  const written = () => stage.element().querySelector('.qrn-kit-pptx-part p')?.textContent
  // In one go, so that no pause comes amid the words.
  const insert = (letters: string) => document.execCommand('insertText', false, letters)
  // Puts the caret behind "Ask". Without it the word that the double click selected would be
  // replaced.
  await userEvent.keyboard('{End}')
  insert(' people')
  // Waiting here makes two steps of the two insertions. If the second came before the first was
  // taken over, a single step back could remove both.
  await expect.poll(written).toBe('Ask people')
  insert(' twice')
  await expect.poll(written).toBe('Ask people twice')
  await userEvent.keyboard('{Control>}z{/Control}')
  // Checked in the field, which has to follow the step back while it is being typed in: only "
  // twice" is gone, and " once" can go on from there.
  await expect.poll(() => document.activeElement!.textContent).toBe('Ask people')
  await userEvent.keyboard(' once{Escape}')
  await expect.poll(written).toBe('Ask people once')
})

test('what is typed on a new diagram fills in its shapes and makes more, and leaves one that was chosen later alone', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 200 }
  const items = [{ text: 'Text' }, { text: 'Text' }]
  deck.run({ type: 'addSmartArt', slideId: '256', layout: 'process1', items, ...box })
  const stage = await openDeck(deck)
  // A press beside the diagram, which begins at 40, 40: it selects nothing and gives the keys to
  // the stage.
  await stage.click({ position: { x: 4, y: 4 } })
  // Chooses the diagram by keyboard, so no shape of it has been pressed and the words have to find
  // their places by themselves.
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}')
  // "Ask" and "Do" replace the two "Text", while "Rest" and "Go on" get new shapes. The Enter at
  // the end adds no fifth text.
  await userEvent.keyboard('Ask{Enter}Do{Enter}Rest{Enter}Go on{Enter}')
  const texts = () => Array.from(stage.element().querySelectorAll('.qrn-kit-pptx-part p'), (line) => line.textContent)
  await expect.poll(texts).toEqual(['Ask', 'Do', 'Rest', 'Go on'])
  await userEvent.keyboard('{Escape}')
  // The next Shift+Tab starts from what is selected, so it has to wait until nothing is.
  await expect.poll(() => page.getByText('No selection').query()).toBeTruthy()
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}Stop')
  expect(texts()).toEqual(['Ask', 'Do', 'Rest', 'Go on'])
})

test('a press on another line of the same shape goes on there, where it was pressed', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 300 }
  // Two levels: `parentId` names the `id` of another item, so the last two are points below
  // "Garden".
  const items = [
    { id: 'garden', text: 'Garden' },
    { parentId: 'garden', text: 'Sow peas' },
    { parentId: 'garden', text: 'Water them' },
  ]
  deck.run({ type: 'addSmartArt', slideId: '256', layout: 'hList1', items, ...box })
  const stage = await openDeck(deck)
  await stage.getByText('Water them').first().dblClick()
  await expect.poll(() => document.activeElement?.className).toContain('node-typing')
  // Selects the words of this one line, although the shape holds others too; "Garden" and "Sow
  // peas" are still there below.
  await userEvent.keyboard('{Control>}a{/Control}Weed')
  // The bullet is an element of its own in the paragraph. Replacing all words of the line has to
  // leave it in place and in sight.
  const bullet = stage.element().querySelector('[data-bullet]')!
  expect([bullet.textContent, getComputedStyle(bullet).visibility]).toEqual(['• ', 'visible'])
  // Positions of a click count from the corner of the stage, while rectangles count from the
  // window, so one is taken from the other. `around` is used again at the end of the test, which
  // relies on the stage staying where it is.
  const [line, around] = [stage.getByText('Sow peas').element(), stage.element()].map((one) =>
    one.getBoundingClientRect(),
  )
  // Frames of what is selected lie over the words.
  await stage.click({ position: { x: line!.left - around!.left + 2, y: line!.top - around!.top + line!.height / 2 } })
  await expect.poll(() => document.activeElement!.textContent).toBe('Sow peas')
  // The press was 2 pixels behind the left edge of the line, so the caret stands before "Sow".
  // Enter does not break the line there: "Sow peas" stays whole, and the new line that follows it
  // is not drawn while it is empty.
  await userEvent.keyboard('Now {Enter}')
  const texts = () => Array.from(stage.element().querySelectorAll('.qrn-kit-pptx-part p'), (line) => line.textContent)
  await expect.poll(texts).toEqual(['Garden', '• Now Sow peas', '• Weed'])
  // As in any list, Enter leads to a new line.
  await userEvent.keyboard('Pick{Enter}')
  // An event made by a script does not make the browser insert anything, so "Dry" can only get
  // into the text if the editor handles the paste itself.
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'Dry')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(() => document.activeElement!.textContent).toBe('Dry')
  await userEvent.keyboard(' them{Escape}')
  await expect.poll(texts).toEqual(['Garden', '• Now Sow peas', '• Pick', '• Dry them', '• Weed'])
  const shape = stage.getByText('Weed').element().closest('.qrn-kit-pptx-part')!.getBoundingClientRect()
  // 3 pixels above the lower edge of the shape, beside all words. The last line, "Weed", is the
  // one that gets the caret.
  await stage.dblClick({ position: { x: shape.left - around!.left + 40, y: shape.bottom - around!.top - 3 } })
  await expect.poll(() => document.activeElement!.textContent).toBe('Weed')
})

test('behind Enter, Tab takes the next words of a diagram a level down, and Shift+Tab up again', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 300 }
  const items = [{ id: 'garden', text: 'Garden' }, { parentId: 'garden', text: 'Sow' }, { text: 'Orchard' }]
  deck.run({ type: 'addSmartArt', slideId: '256', layout: 'hList1', items, ...box })
  const stage = await openDeck(deck)
  await stage.getByText('Sow').first().dblClick()
  await expect.poll(() => document.activeElement?.className).toContain('node-typing')
  // Traced: "Sow" becomes "Sow!", Tab takes the new line a level down for "Peas", Enter keeps that
  // level for "Beans", and Shift+Tab brings "Weed" back to the level of "Sow!".
  await userEvent.keyboard('{End}!{Enter}{Tab}Peas{Enter}Beans{Enter}{Shift>}{Tab}{/Shift}Weed{Escape}')
  const texts = () => Array.from(stage.element().querySelectorAll('.qrn-kit-pptx-part p'), (line) => line.textContent)
  await expect.poll(texts).toEqual(['Garden', '• Sow!', '• Peas', '• Beans', '• Weed', 'Orchard'])
  const points = Array.from(stage.element().querySelectorAll('.qrn-kit-pptx-part p'))
  // The level shows only in where a line begins. "Garden" is cut off by `slice`, and the gap in
  // the pattern passes over "Beans".
  const [sow, peas, , weed] = points.slice(1).map((one) => one.firstElementChild!.getBoundingClientRect().left)
  expect(peas).toBeGreaterThan(sow!)
  // With 0 digits the two may differ by less than half a pixel.
  expect(weed).toBeCloseTo(sow!, 0)
})

test('behind the words of a point one goes on writing, and steps are taken back one after the other', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 300 }
  const items = [
    { id: 'garden', text: 'Garden' },
    ...['Sow peas', 'Weed'].map((text) => ({ parentId: 'garden', text })),
  ]
  deck.run({ type: 'addSmartArt', slideId: '256', layout: 'hList1', items, ...box })
  const stage = await openDeck(deck)
  // Without the first paragraph, "Garden", so index 0 is "Sow peas" and index 1 is "Weed".
  const points = () => Array.from(stage.element().querySelectorAll('.qrn-kit-pptx-part p')).slice(1)
  const texts = () => points().map(({ textContent }) => textContent)
  // This click only selects the diagram. Clicks on a diagram that is selected already are the ones
  // that put a caret between its letters.
  await stage.getByText('Weed').click()
  // A place 25 pixels to the right of the last letter, halfway up the line. It is measured at each
  // call, as the words grow in between.
  const behind = (index: number) => {
    const letters = document.createRange()
    letters.selectNodeContents(points()[index]!)
    const [{ right, top, height }, around] = [letters, stage.element()].map((one) => one.getBoundingClientRect()) as [
      DOMRect,
      DOMRect,
    ]
    return { position: { x: right - around.left + 25, y: top - around.top + height / 2 } }
  }
  // The second click comes while the first point is still being typed in, so moving on has to keep
  // " slowly" without an Escape.
  for (const [index, word] of [' slowly', ' often'].entries()) {
    await stage.click(behind(index))
    await expect.poll(() => document.activeElement?.className).toContain('node-typing')
    await userEvent.keyboard(word)
  }
  await userEvent.keyboard('{Escape}')
  await expect.poll(texts).toEqual(['• Sow peas slowly', '• Weed often'])
  await stage.click(behind(1))
  await expect.poll(() => document.activeElement?.className).toContain('node-typing')
  // The field was opened anew on the second point, yet the steps reach back beyond it: first "
  // often" goes, then " slowly" in the other point.
  await userEvent.keyboard('{Control>}z{/Control}{Control>}z{/Control}')
  await expect.poll(texts).toEqual(['• Sow peas', '• Weed'])
})

test('on a new diagram a press, or Tab, leads to the next shape, whose text is replaced', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 200 }
  const items = ['Text', 'Text', 'Text'].map((text) => ({ text }))
  deck.run({ type: 'addSmartArt', slideId: '256', layout: 'process1', items, ...box })
  const stage = await openDeck(deck)
  const lines = () => Array.from(stage.element().querySelectorAll('.qrn-kit-pptx-part p'))
  await stage.getByText('Text').first().dblClick()
  await expect.poll(() => document.activeElement?.className).toContain('node-typing')
  await userEvent.keyboard('Ask')
  const [line, around] = [lines()[1]!, stage.element()].map((one) => one.getBoundingClientRect())
  const [x, y] = [line!.left - around!.left, line!.top - around!.top]
  // In the middle of the second "Text". The caret would stand between its letters there, but a
  // text nobody has changed yet is replaced as a whole.
  await stage.click({ position: { x: x + line!.width / 2, y: y + line!.height / 2 } })
  await userEvent.keyboard('Look for the fault')
  const field = document.activeElement!
  expect(field.scrollHeight).toBeLessThanOrEqual(field.clientHeight + 1)
  await userEvent.keyboard('{Control>}a{/Control}Do{Tab}')
  // "Text" can only be the third shape, as the first two have words of their own by now.
  await expect.poll(() => document.activeElement!.textContent).toBe('Text')
  // A click into the field that is open already must not undo the choice of the whole word, or
  // "Rest" would end up inside "Text".
  await userEvent.click(document.activeElement!)
  // Tab behind the last shape makes a fourth one for "Go on"; the Enter after it leaves no further
  // text.
  await userEvent.keyboard('Rest{Tab}Go on{Enter}')
  await expect.poll(() => lines().map(({ textContent }) => textContent)).toEqual(['Ask', 'Do', 'Rest', 'Go on'])
})

test('on a selected diagram a click on words puts the caret there, and one beside them chooses their round shape', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 300 }
  const items = ['Ask people', 'Test', 'Swim'].map((text) => ({ text }))
  deck.run({ type: 'addSmartArt', slideId: '256', layout: 'cycle2', items, ...box })
  const stage = await openDeck(deck)
  const lines = () => Array.from(stage.element().querySelectorAll('.qrn-kit-pptx-part p'))
  // Takes places in the window and measures the stage at each click, in case it has moved since
  // the last one.
  const clickAt = async (x: number, y: number) => {
    const around = stage.element().getBoundingClientRect()
    await stage.click({ position: { x: x - around.left, y: y - around.top } })
  }
  await expect.poll(() => lines().length).toBe(3)
  await stage.getByText('Ask').click()
  // One rectangle for each line that the words are broken into. The last one tells where the text
  // ends; a rectangle around all of them would reach to the end of the widest line.
  const { right, top, height } = Array.from(lines()[0]!.querySelector('span')!.getClientRects()).at(-1)!
  await clickAt(right - 1, top + height / 2)
  await expect.poll(() => document.activeElement?.className).toContain('node-typing')
  await userEvent.keyboard('!{Escape}')
  await expect.poll(() => lines()[0]!.textContent).toBe('Ask people!')
  const words = lines()[1]!.closest('.qrn-kit-pptx-part')!.getBoundingClientRect()
  // 3 pixels above the words but still within the circle, so the shape is chosen and Delete
  // removes it instead of a letter.
  await clickAt(words.left + words.width / 2, words.top - 3)
  await userEvent.keyboard('{Delete}')
  await expect.poll(() => lines().map(({ textContent }) => textContent)).toEqual(['Ask people!', 'Swim'])
  // The next one is chosen now, and means its own words.
  await userEvent.keyboard('{Control>}a{/Control}Sail{Escape}')
  await expect.poll(() => lines().map(({ textContent }) => textContent)).toEqual(['Ask people!', 'Sail'])
  // Escape has ended the typing but left the shape chosen, so this removes all of it.
  await userEvent.keyboard('{Delete}')
  await expect.poll(() => lines().map(({ textContent }) => textContent)).toEqual(['Ask people!'])
})

test('words typed after the first click on a diagram come to where that was', async () => {
  const deck = Deck.create()
  const items = ['Text', 'Text', 'Swim'].map((text) => ({ text }))
  deck.run({ type: 'addSmartArt', slideId: '256', layout: 'process1', items, x: 40, y: 40, width: 500, height: 300 })
  const stage = await openDeck(deck)
  const lines = () => Array.from(stage.element().querySelectorAll('.qrn-kit-pptx-part p'))
  await expect.poll(() => lines().length).toBe(3)
  // Two cases: an untouched "Text" is replaced as a whole, while letters typed into "Swim" go
  // between its own.
  for (const [index, typed] of [
    [1, 'Rest'],
    [2, 'oo'],
  ] as const) {
    const words = lines()[index]!.querySelector('span')!.getBoundingClientRect()
    const around = stage.element().getBoundingClientRect()
    const x = words.left - around.left + words.width / 2
    await stage.click({ position: { x, y: words.top - around.top + words.height / 2 } })
    // One click has selected the diagram as a whole and opened no field. The place of that click
    // has to be remembered for the first key.
    await expect.poll(() => page.getByText('1 selected').query()).toBeTruthy()
    // More than one Escape, as the first ends the typing and something may still be chosen then.
    // The next round needs an empty selection, or its click would not be the first.
    await userEvent.keyboard(`${typed}{Escape}{Escape}{Escape}`)
    await expect.poll(() => page.getByText('No selection').query()).toBeTruthy()
  }
  // Which letters the middle lies between depends on the font, so "Swooim" and "Swooim" both pass,
  // while "ooSwim" and "Swimoo" fail.
  expect(lines().map(({ textContent }) => textContent)).toEqual(['Text', 'Rest', expect.stringMatching(/^S.*oo.*m$/)])
})

test('a shape of a diagram whose words were deleted is found by a click, and is filled in or removed alone', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 300 }
  const items = ['Ask', 'Test', 'Swim'].map((text) => ({ text }))
  deck.run({ type: 'addSmartArt', slideId: '256', layout: 'cycle2', items, ...box })
  const stage = await openDeck(deck)
  const parts = () => Array.from(stage.element().querySelectorAll('.qrn-kit-pptx-part'))
  // Circles and arrows have no text; the empty list in their place makes `flatMap` leave them out.
  const texts = () => parts().flatMap(({ textContent }) => textContent || [])
  /** In the second circle, behind the first, its words and an arrow. */
  const inSecond = () => {
    const [circle, around] = [parts()[3]!, stage.element()].map((one) => one.getBoundingClientRect())
    const [x, y] = [circle!.left - around!.left, circle!.top - around!.top]
    return { position: { x: x + circle!.width / 2, y: y + circle!.height / 2 } }
  }
  await expect.poll(texts).toEqual(['Ask', 'Test', 'Swim'])
  await stage.dblClick(inSecond())
  // Deletes the words only: the circle stays, empty, and the next click has to find it without any
  // letters to go by.
  await userEvent.keyboard('{Control>}a{/Control}{Delete}{Escape}')
  await expect.poll(texts).toEqual(['Ask', 'Swim'])
  await stage.click(inSecond())
  await userEvent.keyboard('Rest{Escape}')
  await expect.poll(texts).toEqual(['Ask', 'Rest', 'Swim'])
  await stage.dblClick(inSecond())
  await userEvent.keyboard('{Control>}a{/Control}{Delete}{Escape}')
  await expect.poll(texts).toEqual(['Ask', 'Swim'])
  // The same click as before on the empty circle, but now Delete follows instead of words and
  // takes the shape itself.
  await stage.click(inSecond())
  await userEvent.keyboard('{Delete}')
  // Two circles with their words, and the arrows between them.
  await expect.poll(() => parts().length).toBe(6)
  expect(texts()).toEqual(['Ask', 'Swim'])
})

test('on a diagram whose shapes all say the same, each takes what is typed where it was pressed', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 200 }
  const items = ['Text', 'Text', 'Text'].map((text) => ({ text }))
  deck.run({ type: 'addSmartArt', slideId: '256', layout: 'process1', items, ...box })
  const stage = await openDeck(deck)
  const texts = () => Array.from(stage.element().querySelectorAll('.qrn-kit-pptx-part p'), (line) => line.textContent)
  await expect.poll(texts).toEqual(['Text', 'Text', 'Text'])
  for (const [index, word] of ['Ask', 'Do', 'Rest'].entries()) {
    // Found by its index, as the words are the same everywhere, and measured in each round, as
    // earlier words may have moved the lines.
    const line = stage.element().querySelectorAll('.qrn-kit-pptx-part p')[index]!.getBoundingClientRect()
    const around = stage.element().getBoundingClientRect()
    const position = { x: line.left - around.left + line.width / 2, y: line.top - around.top + line.height / 2 }
    await stage.dblClick({ position })
    // The field of the round before holds "Ask" or "Do", so "Text" shows that the next shape has
    // taken over.
    await expect.poll(() => document.activeElement!.textContent).toBe('Text')
    await userEvent.keyboard(word)
  }
  await userEvent.keyboard('{Escape}')
  await expect.poll(texts).toEqual(['Ask', 'Do', 'Rest'])
})

test('a double click in a crowded list of a diagram selects the word there, in letters of the same size', async () => {
  const deck = Deck.create()
  // Eleven lines in a height of 90 leave room for small letters only, so a field with letters of
  // another size would show the wrong word under the pointer.
  const box = { x: 40, y: 40, width: 500, height: 90 }
  const points = ['Sow peas in rows', 'Water them', 'Weed', 'Pick', 'Shell', 'Cook', 'Eat', 'Rest', 'Dig', 'Rake']
  const items = [{ id: 'garden', text: 'Garden' }, ...points.map((text) => ({ parentId: 'garden', text }))]
  deck.run({ type: 'addSmartArt', slideId: '256', layout: 'vList5', items, ...box })
  const stage = await openDeck(deck)
  const letters = () => stage.getByText(points[0]!).first().element()
  const onPeas = () => {
    const word = document.createRange()
    // Offsets of a range count letters only within a text node, so the first one below the element
    // is looked up.
    const text = document.createTreeWalker(letters(), NodeFilter.SHOW_TEXT).nextNode() as Text
    // In "Sow peas in rows" the word reaches from 4 to 8, and the double click goes to its middle.
    word.setStart(text, text.data.indexOf('peas'))
    word.setEnd(text, text.data.indexOf(' in'))
    const { left, top, width, height } = word.getBoundingClientRect()
    const around = stage.element().getBoundingClientRect()
    return { position: { x: left - around.left + width / 2, y: top - around.top + height / 2 } }
  }
  await stage.click(onPeas())
  await expect.poll(() => page.getByText('1 selected').query()).toBeTruthy()
  await stage.dblClick(onPeas())
  await expect.poll(() => document.activeElement?.className).toContain('node-typing')
  expect(String(getSelection())).toBe('peas')
  expect(getComputedStyle(document.activeElement!).fontSize).toBe(getComputedStyle(letters()).fontSize)
})

test('points below the one that is typed in make room for its words', async () => {
  const made = Deck.create()
  const items = [{ text: 'Sow peas' }, { text: 'Water them' }]
  made.run({ type: 'addSmartArt', slideId: '256', layout: 'default', items, x: 40, y: 40, width: 400, height: 300 })
  // As other programs draw lists: all points in one shape.
  const lines = items.map(({ text }) => `<a:p><a:r><a:rPr sz="1800"/><a:t>${text}</a:t></a:r></a:p>`)
  // Lengths are in EMU, 9525 to a pixel: 3810000 by 2857500 is 400 by 300, the size of the
  // diagram. The text hangs from the top, so a longer first paragraph pushes the second one down.
  const shape =
    '<dsp:sp modelId="{A}"><dsp:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="3810000" cy="2857500"/></a:xfrm>' +
    `<a:prstGeom prst="rect"/></dsp:spPr><dsp:txBody><a:bodyPr anchor="t"/>${lines.join('')}</dsp:txBody></dsp:sp>`
  // The pattern needs a space behind `dsp:sp`, so it does not begin at the tree around the shapes.
  // It reaches to the last closing tag, and one shape takes the place of all.
  const stage = await openDeck(
    made.rewritten({ 'ppt/diagrams/drawing1.xml': (text) => text.replace(/<dsp:sp .*<\/dsp:sp>/s, shape) }),
  )
  await stage.getByText('Sow peas').dblClick()
  await expect.poll(() => document.activeElement?.className).toContain('node-typing')
  typeWithoutPauses()
  await userEvent.keyboard('{Control>}a{/Control}Sow peas in rows that lie as far from each other as a hand is wide')
  const next = () => stage.getByText('Water them').element().closest('p')!.getBoundingClientRect().top
  // The next paragraph has to begin where the field ends. The absolute value rules out both a gap
  // and an overlap of 4 pixels or more.
  await expect.poll(() => Math.abs(next() - document.activeElement!.getBoundingClientRect().bottom)).toBeLessThan(4)
})

test('words that a full diagram has no shape for replace no others', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 200 }
  deck.run({
    type: 'addSmartArt',
    slideId: '256',
    layout: 'cycle4',
    items: ['Ebb', 'Slack', 'Swell', 'Flood'].map((text) => ({ text })),
    ...box,
  })
  const stage = await openDeck(deck)
  await stage.getByText('Flood').first().dblClick()
  await expect.poll(() => document.activeElement?.className).toContain('node-typing')
  // "!" still goes to "Flood". Enter then asks for a fifth shape, which this layout does not have,
  // so "Storm" appears nowhere and the four texts stay.
  await userEvent.keyboard('{End}!{Enter}Storm{Escape}')
  const texts = () => Array.from(stage.element().querySelectorAll('.qrn-kit-pptx-part p'), (line) => line.textContent)
  await expect.poll(texts).toEqual(['Ebb', 'Slack', 'Swell', 'Flood!'])
})
