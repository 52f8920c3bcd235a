/*
 * Types and presses while `holdKeys` or a function built on it makes the input wait, then checks
 * where it ends up and in which order. Keys come from `userEvent`, since the module leaves
 * untrusted key events alone; pastes and compositions may be dispatched by script. What waited is
 * written over several tasks, so results are polled. The line of held input is shared by the whole
 * page: a hold that a test doesn't release would reach into the next one.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { typedAt } from '@/core/host'
import { focusWhenThere, holdComposed, holdKey, holdKeys, holdText, holdTyping, putKeysAside } from './held-keys'

/**
 * Even with 0 this waits for a new task, by which time the timer that an earlier `release()` has
 * set is through.
 */
const moment = (milliseconds = 0) => new Promise((resolve) => setTimeout(resolve, milliseconds))

/** Lets go as soon as somebody presses, however long the press takes to come: what was typed still comes in then. */
function holdKeysUntilPress() {
  // Has to listen before `holdKeys` does, as listeners of one window run in their order. `release`
  // then counts the opening as over before `holdPress` looks at the same press, which therefore
  // joins the line behind the letters instead of going through at once.
  const press = () => release()
  window.addEventListener('pointerdown', press, { capture: true, once: true })
  const release = holdKeys(600_000)
}

// 60 times '* ' makes 120 steps, as neither sign belongs to a word. The press has to wait for all
// of them, which is why each event is noted with the field's length at that moment.
test('a press waits until all that was typed before it has come in, and puts the caret where it was aimed', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const text = document.body.appendChild(document.createElement('div'))
  text.contentEditable = 'true'
  text.textContent = 'ea'
  const heard: string[] = []
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click']) {
    text.addEventListener(type, () => heard.push(`${type} ${field.value.length}`))
  }
  // A timer set by the press shows which events come in one go: `pointerdown` and `mousedown`
  // follow each other without a pause, and only then do timers run, before `pointerup`.
  text.addEventListener('pointerdown', () => setTimeout(() => heard.push('later')))
  holdKeysUntilPress()
  field.focus()
  // Signs come in one by one.
  const typed = '* '.repeat(60)
  await userEvent.keyboard(typed)
  expect(field.value).toBe('')
  // One pixel from the left edge is in front of the 'e', so the T that follows makes 'Tea' out of
  // 'ea'.
  await userEvent.click(text, { position: { x: 1, y: 8 } })
  await userEvent.keyboard('T')
  await vi.waitFor(() => expect(text.textContent).toBe('Tea'))
  expect(field.value).toBe(typed)
  expect(heard).toEqual(['pointerdown 120', 'mousedown 120', 'later', 'pointerup 120', 'mouseup 120', 'click 120'])
  for (const one of [field, text]) one.remove()
})

// `holdTyping` lets a press wait behind 'abc' though the text hasn't opened yet; under plain
// `holdKeys` it would go through at once. Then 'def' waits behind the press, and follows it into
// the other field.
test('what is typed into a text that still opens stays there, though somebody presses and types elsewhere by then', async () => {
  const [text, other] = [0, 1].map(() => document.body.appendChild(document.createElement('input')))
  const giveKeys = holdTyping()
  await userEvent.keyboard('abc')
  await userEvent.click(other!)
  await userEvent.keyboard('def')
  // The text needs the keyboard before the keys are given back, since they go to whatever has it
  // by then.
  text!.focus()
  giveKeys()
  await expect.poll(() => [text!.value, other!.value]).toEqual(['abc', 'def'])
  for (const one of [text!, other!]) one.remove()
})

test('a press that waited puts the caret into no part of a text that takes no letters', async () => {
  const text = document.body.appendChild(document.createElement('div'))
  text.contentEditable = 'true'
  text.innerHTML = '<p contenteditable="false">header</p><p>body</p>'
  const [header, body] = text.children
  text.focus()
  // The caret starts behind 'body', at offset 4. The press on the header must leave it in this
  // paragraph, so that the T follows the signs.
  getSelection()!.collapse(body!.firstChild, 4)
  holdKeysUntilPress()
  await userEvent.keyboard('* '.repeat(60))
  await userEvent.click(header!, { position: { x: 20, y: 8 } })
  await userEvent.keyboard('T')
  // The dot stands for the last space, which browsers may write as a no-break space at the end of
  // an editable line.
  await vi.waitFor(() => expect(body!.textContent).toMatch(/^body(?:\* ){59}\*.T$/))
  expect(header!.textContent).toBe('header')
  text.remove()
})

// The moves of the pointer wait in the same line as the letters. The `mousedown` that comes back
// sets the caret, and each `mousemove` extends the selection from there.
test('a drag made while what was typed still comes in selects what it passed', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const text = document.body.appendChild(document.createElement('div'))
  text.contentEditable = 'true'
  text.textContent = 'Tea and milk'
  const word = document.createRange()
  word.setStart(text.firstChild!, 0)
  word.setEnd(text.firstChild!, 3)
  holdKeysUntilPress()
  field.focus()
  await userEvent.keyboard('* '.repeat(60))
  // The text begins at the element's left edge, so the width of 'Tea' is also the place where the
  // word ends.
  const targetPosition = { x: word.getBoundingClientRect().width, y: 8 }
  await userEvent.dragAndDrop(text, text, { sourcePosition: { x: 1, y: 8 }, targetPosition })
  await vi.waitFor(() => expect(String(getSelection())).toBe('Tea'))
  expect(field.value.length).toBe(120)
  for (const one of [field, text]) one.remove()
})

test('what a held key changes is known before its letter comes, as after a true key', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const seen: string[] = []
  let place = 'before'
  // A key dispatched by script runs no microtasks before the dispatching code goes on. Unless
  // `repeat` paused before it writes the letter, `seen` would hold 'before'.
  field.addEventListener('keydown', () => void Promise.resolve().then(() => (place = 'behind')))
  field.addEventListener('beforeinput', () => seen.push(place))
  const release = holdKeys(60_000)
  field.focus()
  await userEvent.keyboard('x')
  release()
  await vi.waitFor(() => expect(field.value).toBe('x'))
  expect(seen).toEqual(['behind'])
  field.remove()
})

// The paste takes its place in the line between 'a' and 'c'. The field receives the plain text,
// hence 'a-b-c', while its listener can still read the HTML.
test('what is pasted while something opens goes there, between the letters around it', async () => {
  const field = document.body.appendChild(document.createElement('textarea'))
  const pasted: string[] = []
  field.addEventListener('paste', ({ clipboardData }) => pasted.push(clipboardData!.getData('text/html')))
  const release = holdKeys(60_000)
  await userEvent.keyboard('a')
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', '-b-')
  clipboardData.setData('text/html', '<i>b</i>')
  // Dispatched on the body, as the field hasn't got the keyboard yet. A paste is held even if a
  // script raised it, unlike a key.
  document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await userEvent.keyboard('c')
  field.focus()
  expect(pasted).toEqual([])
  release()
  await vi.waitFor(() => expect(field.value).toBe('a-b-c'))
  expect(pasted).toEqual(['<i>b</i>'])
  field.remove()
})

test('what is copied and pasted while something works is pasted, not what was on the clipboard before', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  field.value = 'old'
  const sheet = document.body.appendChild(document.createElement('div'))
  sheet.tabIndex = 0
  const pasted: string[] = []
  sheet.addEventListener('copy', (event) => {
    event.clipboardData!.setData('text/html', '<b>new</b>')
    // Without this the browser would replace what the listener has set by its own copy of the
    // selection.
    event.preventDefault()
  })
  sheet.addEventListener('paste', ({ clipboardData }) => pasted.push(clipboardData!.getData('text/html')))
  // Puts 'old' on the true clipboard, so that a paste which ignores the waiting copy would be
  // noticed.
  field.select()
  await userEvent.copy()
  sheet.focus()
  const release = holdKeys(600_000)
  await userEvent.keyboard('{Control>}c{/Control}')
  // This event still carries 'old'. Because a Ctrl+C waits before it, only a mark is put into the
  // line, and what that copy yields is pasted in its place.
  await userEvent.paste()
  release()
  await vi.waitFor(() => expect(pasted).toEqual(['<b>new</b>']))
  for (const one of [field, sheet]) one.remove()
})

test('held letters come before or after what an input method writes, never into it', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const release = holdKeys(60_000)
  field.focus()
  await userEvent.keyboard('ab')
  // The keys are still held here, so the letters can't be given before the composition. They wait
  // for its end even though `release` is called next.
  field.dispatchEvent(new CompositionEvent('compositionstart', { bubbles: true }))
  release()
  await moment(50)
  expect(field.value).toBe('')
  field.dispatchEvent(new CompositionEvent('compositionend', { bubbles: true }))
  await vi.waitFor(() => expect(field.value).toBe('ab'))
  const releaseNext = holdKeys(60_000)
  await userEvent.keyboard('cd')
  releaseNext()
  // Now `release` was called just before, and its timer hasn't run. The letters are written within
  // this very event, ahead of the input method, so the next line needs no waiting.
  field.dispatchEvent(new CompositionEvent('compositionstart', { bubbles: true }))
  expect(field.value).toBe('abcd')
  field.dispatchEvent(new CompositionEvent('compositionend', { bubbles: true }))
  field.remove()
})

// 'b' and 'c' come as two inputs because the Alt keys lie between them, which ends the word;
// Backspace then takes the 'c' away again.
test('lines and corrections come back, too', async () => {
  const text = document.body.appendChild(document.createElement('div'))
  text.contentEditable = 'true'
  const kinds: string[] = []
  text.addEventListener('beforeinput', ({ inputType }) => void kinds.push(inputType))
  const release = holdKeys(60_000)
  text.focus()
  // Alt writes nothing.
  await userEvent.keyboard('a{Enter}b{Alt>}d{/Alt}c{Backspace}')
  release()
  const expected = ['insertText', 'insertParagraph', 'insertText', 'insertText', 'deleteContentBackward']
  await vi.waitFor(() => expect(kinds).toEqual(expected))
  // How many line breaks `innerText` puts between two paragraphs is of no interest here, so
  // several count as one.
  await vi.waitFor(() => expect(text.innerText.trim().split(/\n+/)).toEqual(['a', 'b']))
  text.remove()
})

// Tab passes over the disabled field and selects 'old', which 'IM' replaces. Shift+Tab goes back
// and selects 'Ida', which 'Ada' replaces.
test('Tab leads on to the next field, as in a dialog that opens slowly', async () => {
  const form = document.body.appendChild(document.createElement('form'))
  form.innerHTML = '<input><input disabled><input value="old">'
  const [name, , initials] = form.querySelectorAll('input')
  const release = holdKeys(60_000)
  name!.focus()
  await userEvent.keyboard('Ida{Tab}IM{Shift>}{Tab}{/Shift}Ada')
  release()
  await vi.waitFor(() => expect([name!.value, initials!.value]).toEqual(['Ada', 'IM']))
  form.remove()
})

test('the first letter behind a key that opens something for a moment is pressed, too, as in a list that it may open', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const pressed: string[] = []
  field.addEventListener('keydown', (event) => {
    pressed.push(event.key)
    if (event.key !== 'Tab') return
    event.preventDefault()
    // Opens and lets go within the key's own event. The opening counts until a later task, so the
    // letters behind this Tab wait until then.
    holdKeys(60_000)()
  })
  const release = holdKeys(60_000)
  field.focus()
  await userEvent.keyboard('ab{Tab}cd{Tab}e{Tab}{Tab}fg{Tab}h')
  release()
  await vi.waitFor(() => expect(field.value).toBe('abcdefgh'))
  // 'b', 'd' and 'g' are missing: the rest of a word is written as one text, without a `keydown`.
  // After a Tab a new word begins, and its first letter is pressed as a key.
  expect(pressed.join(' ')).toBe('a Tab c Tab e Tab Tab f Tab h')
  field.remove()
})

test('what was typed too early can be taken back as early', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const kinds: string[] = []
  field.addEventListener('input', (event) => void kinds.push((event as InputEvent).inputType))
  const release = holdKeys(60_000)
  field.focus()
  // Control stays down for both letters, so z takes the 'T' back and y brings it again.
  await userEvent.keyboard('T{Control>}zy{/Control}')
  release()
  await vi.waitFor(() => expect(kinds).toEqual(['insertText', 'historyUndo', 'historyRedo']))
  expect(field.value).toBe('T')
  field.remove()
})

// The key or text that opens something is already out of the line by then. It has to return to the
// front, before the rest of '* Tea', and not to the end.
test.each(['keydown', 'beforeinput'] as const)('a letter whose %s opens a text stays the first', async (type) => {
  const box = document.body.appendChild(document.createElement('div'))
  const field = document.body.appendChild(document.createElement('input'))
  box.contentEditable = 'true'
  box.addEventListener(type, (event) => {
    // Must come before `holdKey` or `holdText`, as both do nothing while nothing is opening.
    const giveKeys = holdKeys(60_000)
    if (event instanceof KeyboardEvent) holdKey(event)
    else holdText(event.data!)
    event.preventDefault()
    setTimeout(() => {
      field.focus()
      giveKeys()
    })
  })
  const release = holdKeys(60_000)
  box.focus()
  await userEvent.keyboard('* Tea')
  release()
  await vi.waitFor(() => expect(field.value).toHaveLength(5))
  expect(field.value).toBe('* Tea')
  for (const one of [box, field]) one.remove()
})

// The first letter of a word is a step of its own and the rest follows in one, so 'Tea' comes as
// 'T' and 'ea', and '12' as '1' and '2'.
test('words come back in few steps, and signs by themselves', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const steps: (string | null)[] = []
  field.addEventListener('beforeinput', ({ data }) => void steps.push(data))
  const release = holdKeys(60_000)
  field.focus()
  await userEvent.keyboard('* Tea 12')
  release()
  await vi.waitFor(() => expect(field.value).toBe('* Tea 12'))
  expect(steps).toEqual(['*', ' ', 'T', 'ea', ' ', '1', '2'])
  field.remove()
})

test('what waited counts as typed in one go, however long a busy page takes to write it', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const times: number[] = []
  field.addEventListener('beforeinput', () => {
    times.push(typedAt())
    // Keeps the page busy for 20 milliseconds at each input, so that the steps would get different
    // times if the clock were read anew for each.
    for (const end = performance.now() + 20; performance.now() < end;);
  })
  const release = holdKeys(60_000)
  field.focus()
  await userEvent.keyboard('* Tea')
  release()
  await vi.waitFor(() => expect(field.value).toBe('* Tea'))
  expect(new Set(times).size).toBe(1)
  field.remove()
})

test('keys that were put aside come before those that were pressed later', async () => {
  const [field, other] = [0, 1].map(() => document.body.appendChild(document.createElement('input')))
  const release = holdKeys(60_000)
  await userEvent.keyboard('Tea')
  // Takes 'Tea' out of the line before the next call, which with `false` forgets whatever still
  // waits there.
  const giveBack = putKeysAside()
  release(false)
  await moment()
  other!.focus()
  await userEvent.keyboard('x')
  field!.focus()
  // Starts a new, short hold with 'Tea' at the front, so an '!' typed before that has been written
  // queues behind it.
  giveBack()
  await userEvent.keyboard('!')
  await vi.waitFor(() => expect(field!.value).toBe('Tea!'))
  expect(other!.value).toBe('x')
  for (const one of [field, other]) one!.remove()
})

test('what comes back while a document is drawn anew waits until it has the keyboard again', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const release = holdKeys(60_000)
  await userEvent.keyboard('Tea')
  release()
  // Lets the giving back begin while the body is the active element. It then looks again every 20
  // milliseconds, up to 25 times, before it would go on without a field.
  await moment()
  field.focus()
  await vi.waitFor(() => expect(field.value).toBe('Tea'))
  field.remove()
})

test('what is typed during long work comes after it, with what was copied, and Escape stops the work', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const copied = vi.fn()
  field.addEventListener('copy', copied)
  field.focus()
  let isStopped = false
  const done = holdKeys(60_000, () => (isStopped = true))
  // Ctrl+A waits as well and selects the text once 'Tea' is written, which gives the copy
  // something to take.
  await userEvent.keyboard('Tea{Control>}ac{/Control}')
  expect([field.value, isStopped]).toEqual(['', false])
  done(true)
  await vi.waitFor(() => expect(copied).toHaveBeenCalled())
  expect(field.value).toBe('Tea')
  const stop = holdKeys(60_000, () => (isStopped = true))
  await userEvent.keyboard('!{Escape}')
  expect(isStopped).toBe(true)
  // With `false` the '!' that waited is dropped, and listening ends at once, so the keys of the
  // next line go straight to the browser.
  stop(false)
  // Ctrl+A has left 'Tea' selected. Without End the 's' would replace it.
  await userEvent.keyboard('{End}s')
  expect(field.value).toBe('Teas')
  field.remove()
})

test('what is typed before the field of a panel is there comes into it, not into the document', async () => {
  const text = document.body.appendChild(document.createElement('input'))
  text.focus()
  const field = document.createElement('input')
  // Not awaited yet: the keys are held from the call itself, while the field is looked for once a
  // frame.
  const opened = focusWhenThere(() => (field.isConnected ? field : undefined))
  await userEvent.keyboard('Which mill?')
  document.body.append(field)
  expect(await opened).toBe(true)
  await vi.waitFor(() => expect([text.value, field.value]).toEqual(['', 'Which mill?']))
  for (const one of [text, field]) one.remove()
})

test('a page that is busy for long still gives what was typed to what opens after that', async () => {
  const [text, note] = [0, 1].map(() => document.body.appendChild(document.createElement('input')))
  text!.focus()
  // The time is counted in 20 steps, here of 100 milliseconds each.
  const release = holdKeys(2000)
  holdText('Paid in March')
  const end = performance.now() + 2200
  // Blocks the page for longer than the whole 2000 milliseconds. That uses up one step; a single
  // timer would have let go in the pause below, while `text` still has the keyboard.
  while (performance.now() < end);
  await moment(50)
  note!.focus()
  release()
  await vi.waitFor(() => expect(note!.value).toBe('Paid in March'))
  expect(text!.value).toBe('')
  for (const field of [text, note]) field!.remove()
})

test('who closes an editor while a field of it is on its way types elsewhere at once', async () => {
  const [editor, other] = [0, 1].map(() => document.body.appendChild(document.createElement('div')))
  const [text, next] = [editor!, other!].map((one) => one.appendChild(document.createElement('input')))
  // Has to be set before `focusWhenThere` is called, which notes the editor around the active
  // element at its start.
  editor!.dataset.editorShell = 'true'
  text!.focus()
  const opened = focusWhenThere(() => undefined)
  editor!.remove()
  next!.focus()
  // Whether the editor is still there is looked at after a frame. The hold then ends with `false`,
  // and 'Tide' goes to the next field without waiting.
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  await userEvent.keyboard('Tide')
  expect(next!.value).toBe('Tide')
  expect(await opened).toBe(false)
  other!.remove()
})

test('a text that waited for a dialog without a field doesn’t come into the document behind it', async () => {
  const text = document.body.appendChild(document.createElement('div'))
  text.contentEditable = 'true'
  text.textContent = 'Tea'
  text.focus()
  const dialog = document.body.appendChild(document.createElement('div'))
  // Becomes the attribute `data-ui-overlay`, by which text is dropped if the focused element
  // inside can't take letters.
  dialog.dataset.uiOverlay = 'dialog'
  const button = dialog.appendChild(document.createElement('button'))
  const release = holdKeys(60_000)
  holdText('茶')
  button.focus()
  release()
  // That nothing comes can't be polled for, so the test gives the line time to run empty.
  await moment(100)
  expect(text.textContent).toBe('Tea')
  for (const one of [text, dialog]) one.remove()
})

test('each word that an input method writes while something opens waits, also when the next begins at once', async () => {
  const field = document.body.appendChild(document.createElement('input'))
  const release = holdKeys(60_000)
  const tell = (type: string) => window.dispatchEvent(new CompositionEvent(type))
  tell('compositionstart')
  tell('compositionend')
  expect(holdComposed('茶')).toBe(true)
  // The end before it has set a timer that forgets what the writing was meant for. As the next
  // word has begun when that timer runs, in the pause below, the second word is held, too.
  tell('compositionstart')
  await moment(10)
  tell('compositionend')
  expect(holdComposed('会')).toBe(true)
  field.focus()
  release()
  await vi.waitFor(() => expect(field.value).toBe('茶会'))
  field.remove()
})

// Step by step: 'tea', Home and Delete leave 'ea', T makes 'Tea', End and s 'Teas', ArrowLeft and
// ! 'Tea!s'. Shift+End then selects the 's', and ? replaces it.
test.each(['input', 'textarea', 'div'])(
  'keys that move the caret or delete find their way into a %s, too',
  async (tag) => {
    const text = document.body.appendChild(document.createElement(tag))
    text.contentEditable = 'true'
    const release = holdKeys()
    await userEvent.keyboard('tea{Home}{Delete}T{End}s{ArrowLeft}!{Shift>}{End}{/Shift}?')
    // The keyboard comes after the typing, so the moves and deletions are all done by the code
    // that repeats keys, not by the browser.
    text.focus()
    release()
    const written = () => (text instanceof HTMLDivElement ? text.textContent : (text as HTMLInputElement).value)
    await vi.waitFor(() => expect(written()).toBe('Tea!?'))
    text.remove()
  },
)
