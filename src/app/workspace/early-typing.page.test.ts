/*
 * Drives the two holders of early input with real keys, presses and pastes in a browser page,
 * where plain text fields play the editors. A holder notes the documents in the page when it is
 * called, so each test calls it before the new document is put in; only one added later counts as
 * the one on its way. Focus in a text field of that document sets off the giving, unless it still
 * loads or unsaved work is undecided. What was held arrives asynchronously, so results are awaited
 * with vi.waitFor. The data-format attribute decides how much of the input keepEarlyText passes
 * on, while keepEarlyTyping doesn't look at it.
 */
import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { keepEarlyText, keepEarlyTyping } from './early-typing'

// The three presses differ in where the "s" ends up. A button has the keyboard but takes no
// letters, so "s" is held behind "Tea" and the text becomes "Teas!". An input takes its own keys,
// so "s" stays there and the document gets "Tea!".
test.each([
  ['a button of it', 'Teas!', ''],
  ['something else', 'Teas!', ''],
  ['a field', 'Tea!', 's'],
])('what is typed for a new document comes into it, though %s is pressed meanwhile', async (pressed, text, inField) => {
  const page = document.body.appendChild(document.createElement('div'))
  keepEarlyTyping(() => true)
  page.innerHTML =
    '<button>Files</button><div data-document-id="new"><button>Insert</button><input><textarea></textarea></div>'
  const [files, insert] = page.querySelectorAll('button')
  const field = page.querySelector('input')!
  const surface = page.querySelector('textarea')!
  // Some keys come as far as the page although all wait, as those of input methods do.
  await userEvent.keyboard('Tea{Control>}o{/Control}')
  // Both buttons and the field make the holder put "Tea" aside: a press outside the new document
  // does, and so does one on a control within it. "something else" has no entry here and falls
  // back to the button outside.
  await userEvent.click({ 'a button of it': insert!, 'a field': field }[pressed] ?? files!)
  await userEvent.keyboard('s')
  surface.focus()
  await userEvent.keyboard('!')
  await vi.waitFor(() => expect(surface.value).toBe(text))
  expect(field.value).toBe(inField)
  page.remove()
})

// At the time the old document gets the keyboard, the new one isn't in the page yet.
// keepEarlyTyping goes on holding since nobody has left the new document, and keepEarlyText
// remembers the old field as one that has the keyboard only by chance, so "ea" is not taken for
// input to it.
test.each([
  ['new document', keepEarlyTyping],
  ['file', keepEarlyText],
])('what is typed for a %s goes there, though the menu gives the keyboard back to another one', async (_, keep) => {
  const page = document.body.appendChild(document.createElement('div'))
  page.innerHTML = '<button>New</button><div data-document-id="old"><textarea>Old</textarea></div>'
  page.querySelector('button')!.focus()
  keep(() => true)
  await userEvent.keyboard('T')
  const old = page.querySelector('textarea')!
  old.focus()
  await userEvent.keyboard('ea')
  const surface = page.appendChild(document.createElement('div'))
  surface.dataset.documentId = 'new'
  // keepEarlyText needs a format that takes letters: without one it would drop "Tea".
  surface.dataset.format = 'docx'
  const text = surface.appendChild(document.createElement('textarea'))
  text.focus()
  await vi.waitFor(() => expect([text.value, old.value]).toEqual(['Tea', 'Old']))
  page.remove()
})

test.each([
  ['new document', keepEarlyTyping],
  ['file', keepEarlyText],
])('what is typed for a %s waits as long as its editor loads', async (_, keep) => {
  const page = document.body.appendChild(document.createElement('div'))
  // Only the delay of a minute, after which a holder checks whether the document still loads, is
  // cut to 1 ms. The untouched function is kept under another name, so that the wait of 50 ms
  // below is real and many such checks pass while the overlay is shown. A holder that gave up at
  // the first one would lose "Tea".
  const { setTimeout: wait } = window
  const minutes = vi
    .spyOn(window, 'setTimeout')
    .mockImplementation(((work: () => void, delay = 0) => wait(work, delay === 60_000 ? 1 : delay)) as never)
  keep(() => true)
  await userEvent.keyboard('Tea')
  page.innerHTML = `<div data-document-id="new" data-format="docx"><p class="qrn-kit-ui-loading-overlay"></p></div>`
  await new Promise((resolve) => wait(resolve, 50))
  const text = document.createElement('textarea')
  page.querySelector('p')!.replaceWith(text)
  text.focus()
  await vi.waitFor(() => expect(text.value).toBe('Tea'))
  minutes.mockRestore()
  page.remove()
})

test('what is pasted for a new document waits while a file is opened by keys, and comes into none but the new one', async () => {
  const page = document.body.appendChild(document.createElement('div'))
  keepEarlyTyping(() => true)
  page.innerHTML = '<div data-document-id="new"></div>'
  const clipboardData = new DataTransfer()
  clipboardData.setData('text/plain', 'Tea')
  document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  const surface = page.querySelector('div')!
  // A hidden new document is the sign that the person has left it. Only then does focus in another
  // document put the held paste aside, so that "!" goes straight into the file.
  surface.hidden = true
  // It goes in behind the new one because the holder takes the first document in page order that
  // wasn't there before. In front of it, the file would pass for the new document.
  page.insertAdjacentHTML('beforeend', '<div data-document-id="file"><textarea></textarea></div>')
  const file = page.querySelector('textarea')!
  file.focus()
  await userEvent.keyboard('!')
  surface.hidden = false
  const text = surface.appendChild(document.createElement('textarea'))
  text.focus()
  await vi.waitFor(() => expect([text.value, file.value]).toEqual(['Tea', '!']))
  page.remove()
})

test('what is typed for restored work stays its own, though another document is opened before it is there', async () => {
  const page = document.body.appendChild(document.createElement('div'))
  keepEarlyTyping(() => true, true)
  await userEvent.keyboard('Tea')
  // The mark for undecided work without a question on the page means that the restored document is
  // still empty. Focus in its field therefore gives nothing yet, but looks again every 50 ms.
  page.innerHTML = '<button>Files</button><div data-document-id="new"><i data-undecided></i><textarea></textarea></div>'
  const surface = page.querySelector('div')!
  const text = surface.querySelector('textarea')!
  text.focus()
  // This press puts "Tea" aside while that look is still pending. The look then ends without
  // giving anything, and only focus in the restored document takes the keys up again.
  await userEvent.click(page.querySelector('button')!)
  surface.hidden = true
  page.insertAdjacentHTML('beforeend', '<div data-document-id="next"><textarea></textarea></div>')
  const next = page.querySelector<HTMLTextAreaElement>('[data-document-id="next"] textarea')!
  next.focus()
  await userEvent.keyboard('!')
  surface.querySelector('i')!.remove()
  surface.hidden = false
  text.focus()
  await vi.waitFor(() => expect([text.value, next.value]).toEqual(['Tea', '!']))
  page.remove()
})

test('keys in a sheet that lies over a new document are for the sheet', async () => {
  const page = document.body.appendChild(document.createElement('div'))
  const giveUp = keepEarlyTyping(() => true)
  page.innerHTML = '<div data-document-id="new"></div><dialog><button>Share</button></dialog>'
  const sheet = page.querySelector('dialog')!
  sheet.showModal()
  await userEvent.click(sheet.querySelector('button')!)
  await userEvent.keyboard('{Escape}')
  await vi.waitFor(() => expect(sheet.open).toBe(false))
  // No text field of the new document gets the keyboard here, so nothing is given and the holder
  // doesn't end by itself. Without this call its listeners would stay on the window and act in the
  // tests that follow.
  giveUp()
  page.remove()
})

test('the first letter after a press comes into it, however busy the page is', async () => {
  const page = document.body.appendChild(document.createElement('div'))
  keepEarlyTyping(() => true)
  page.innerHTML = '<p>Files</p><div data-document-id="new"><textarea></textarea></div>'
  const surface = page.querySelector('textarea')!
  // Work set to run without a delay is collected and run by hand only after "T" was typed, as on a
  // page too busy to get to it. The press on the paragraph has ended the holding by then, so "T"
  // itself must begin it anew and be the first key in it.
  const late: (() => void)[] = []
  const { setTimeout: wait } = window
  const busy = vi
    .spyOn(window, 'setTimeout')
    .mockImplementation(((work: () => void, delay?: number) => (delay ? wait(work, delay) : late.push(work))) as never)
  await userEvent.click(page.querySelector('p')!)
  await userEvent.keyboard('T')
  busy.mockRestore()
  late.forEach((work) => work())
  await userEvent.keyboard('ea')
  surface.focus()
  await vi.waitFor(() => expect(surface.value).toBe('Tea'))
  page.remove()
})

// In the first case PageDown is not kept, so Backspace takes back the second "a" and not the way
// down. In a workbook only what follows the last Enter is given: "12", Enter, "13" leaves "13",
// and with nothing behind Enter nothing is left. Slides get no letters. The "!" typed at the end
// shows that later keys reach the field directly and come last.
test.each([
  ['docx', 'Teaa{PageDown}{Backspace}{Enter}Milk', 'Tea\nMilk'],
  // Cells may be filled: nothing is entered.
  ['xlsx', '12{Enter}13', '13'],
  ['xlsx', '12{Enter}', ''],
  ['pptx', 'Tea', ''],
])('of what is typed while a file opens (%s: %s) its editor gets %o', async (format, typed, text) => {
  const page = document.body.appendChild(document.createElement('div'))
  page.innerHTML = '<div data-document-id="old"><textarea>Old</textarea></div><input type="password">'
  const [old, password] = page.querySelectorAll<HTMLElement>('textarea, input')
  old!.focus()
  keepEarlyText(() => true)
  await userEvent.keyboard(typed)
  // The old document had the keyboard when the holder began, so keys typed there are held. The
  // password field gets it later and takes keys of its own, so "secret" must neither be held nor
  // come into the file.
  password!.focus()
  await userEvent.keyboard('secret')
  password!.blur()
  const surface = document.createElement('div')
  surface.dataset.documentId = 'new'
  surface.dataset.format = format
  surface.innerHTML = '<p class="qrn-kit-ui-loading-overlay"></p><textarea></textarea>'
  page.append(surface)
  const field = surface.querySelector('textarea')!
  surface.querySelector('p')!.remove()
  field.focus()
  await userEvent.keyboard('!')
  await vi.waitFor(() => expect(field.value).toBe(`${text}!`))
  expect((old as HTMLTextAreaElement).value).toBe('Old')
  expect((password as HTMLInputElement).value).toBe('secret')
  page.remove()
})

// In the last case the way is cut out first: Ctrl+G, "B5" and the Enter that ends it. The "1" and
// Enter before it are dropped. Of the rest, "2", Enter, "3", only what follows the last Enter is
// given, so the cell gets "3". In the other two cases no Enter follows, so all keys up to the end
// belong to the place.
test.each([
  ['text', '{Control>}g{/Control}55', ['', '55']],
  ['jmp', '{Control>}g{/Control}B5', ['', 'B5']],
  // What follows is begun in that cell, but not entered.
  ['xlsx', '1{Enter}{Control>}g{/Control}B5{Enter}2{Enter}3', ['3', 'B5']],
])('the place to go to, given while a file opens (%s: %s), stays out of it', async (format, typed, texts) => {
  const page = document.body.appendChild(document.createElement('div'))
  keepEarlyText(() => true)
  await userEvent.keyboard(typed)
  page.innerHTML = `<div data-document-id="new" data-format="${format}"><textarea></textarea></div><input>`
  const text = page.querySelector('textarea')!
  const place = page.querySelector('input')!
  // These two listeners do an editor's part: Ctrl+G moves the keyboard to the place field, and
  // Enter there brings it back. The held keys have to follow that change of focus one by one, or
  // "B5" would land in the text.
  text.addEventListener('keydown', ({ key, ctrlKey }) => ctrlKey && key === 'g' && place.focus())
  place.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter') return
    event.preventDefault()
    text.focus()
  })
  text.focus()
  await vi.waitFor(() => expect([text.value, place.value]).toEqual(texts))
  page.remove()
})

// A text gets all five keys, so the caret goes behind "Milk" before the new line. For a workbook
// the way to the end is left out, and Enter, too, as what stands before the last entry; "Tea" then
// comes in at the caret.
test.each([
  ['docx', 'Milk\nTea'],
  ['xlsx', 'TeaMilk'],
])('who goes to the end while a file opens (%s) writes on there only in a text', async (format, text) => {
  const page = document.body.appendChild(document.createElement('div'))
  keepEarlyText(() => true)
  await userEvent.keyboard('{Control>}{End}{/Control}{Enter}Tea')
  page.innerHTML = `<div data-document-id="new" data-format="${format}"><textarea>Milk</textarea></div>`
  const field = page.querySelector('textarea')!
  // The caret starts in front of "Milk", so that the result tells whether Ctrl+End was passed on.
  field.setSelectionRange(0, 0)
  field.addEventListener('keydown', ({ ctrlKey, key }) => ctrlKey && key === 'End' && field.setSelectionRange(4, 4))
  field.focus()
  await vi.waitFor(() => expect(field.value).toBe(text))
  page.remove()
})

test.each([
  ['docx', 'Tea'],
  ['pptx', ''],
  // It would enter what may stand over a filled cell.
  ['xlsx', undefined],
])('a file that is saved while it still opens (%s) is saved with what was written before', async (format, text) => {
  const page = document.body.appendChild(document.createElement('div'))
  keepEarlyText(() => true)
  await userEvent.keyboard('Tea{Control>}s{/Control}')
  page.innerHTML = `<div data-document-id="new" data-format="${format}"><textarea></textarea></div>`
  const field = page.querySelector('textarea')!
  let saved: string | undefined
  // Notes what the field holds at the moment Ctrl+S reaches it. Slides get the key without the
  // letters, hence an empty text, while undefined means that the key never came, as in a workbook,
  // where "Tea" is left standing open.
  field.addEventListener('keydown', ({ ctrlKey, key }) => ctrlKey && key === 's' && (saved = field.value))
  field.focus()
  await userEvent.keyboard('!')
  await vi.waitFor(() => expect(field.value).toContain('!'))
  expect(saved).toBe(text)
  page.remove()
})

// Slides take pasted content but no letters. In a workbook a paste is given only behind a letter
// that has begun an entry: after "Tea" it is part of that entry, but Escape is not kept, so the
// paste stands alone and is dropped.
test.each([
  ['docx', 'Tea', 'Tea, milk!'],
  ['pptx', 'Tea', ', milk!'],
  ['xlsx', 'Tea', 'Tea, milk!'],
  ['xlsx', '{Escape}', '!'],
])(
  'what is pasted while a file opens (%s, after %s) stands between the letters around it',
  async (format, typed, text) => {
    const page = document.body.appendChild(document.createElement('div'))
    keepEarlyText(() => true)
    await userEvent.keyboard(typed)
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', ', milk')
    // keepEarlyText ignores key events that aren't trusted, which is why keys come from userEvent.
    // Its paste listener doesn't ask for that, so an event made by script will do.
    document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    page.innerHTML = `<div data-document-id="new" data-format="${format}"><textarea></textarea></div>`
    const field = page.querySelector('textarea')!
    field.focus()
    await userEvent.keyboard('!')
    await vi.waitFor(() => expect(field.value).toBe(text))
    page.remove()
  },
)

// On a busy machine keys can come so late that they count as an answer.
test(
  'what is typed before it is decided on unsaved work waits for the answer, and gives none',
  { retry: 4 },
  async () => {
    const page = document.body.appendChild(document.createElement('div'))
    const forget = keepEarlyText(() => true)
    page.innerHTML = `<div data-document-id="new" data-format="docx"><span data-undecided></span><textarea></textarea></div>
    <div data-ui-overlay="dialog"><div data-state="open"><button>Restore</button></div></div>`
    const [field, restore] = [page.querySelector('textarea')!, page.querySelector('button')!]
    // Removing the mark is what tells the holder that the answer was given. The click must come
    // from the real press below, not from the space or Enter typed while the button has the
    // keyboard.
    const answered = vi.fn(() => page.querySelector('span')!.remove())
    restore.addEventListener('click', answered)
    try {
      field.focus()
      await userEvent.keyboard('Tea')
      restore.focus()
      await userEvent.keyboard(' for{Enter}us')
      // Both must still be untouched: the field because the work is undecided, the button because
      // the space and Enter were held before they reached it.
      expect([field.value, answered.mock.calls.length]).toEqual(['', 0])
      await userEvent.click(restore)
      field.focus()
      await userEvent.keyboard('!')
      await vi.waitFor(() => expect(field.value).toBe('Tea for\nus!'))
    } finally {
      // A failed attempt is repeated, so its listeners must end even then, or they would hold the
      // keys of the next one.
      forget()
      page.remove()
    }
  },
)

// A text takes the paste although the keyboard is in the question. For a drawing the question
// counts as having input of its own, so the paste is not kept and only "!" arrives.
test.each([
  ['docx', 'Tea!'],
  ['vsdx', '!'],
])(
  'what is pasted into the question about unsaved work (%s) is for the file only if that is a text',
  async (format, text) => {
    const page = document.body.appendChild(document.createElement('div'))
    keepEarlyText(() => true)
    page.innerHTML = `<div data-document-id="new" data-format="${format}"><i data-undecided></i><textarea></textarea></div>
    <div data-ui-overlay="dialog"><div data-state="open"><button>Restore</button></div></div>`
    const [field, restore] = [page.querySelector('textarea')!, page.querySelector('button')!]
    restore.focus()
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', 'Tea')
    restore.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    page.querySelector('i')!.remove()
    field.focus()
    await userEvent.keyboard('!')
    await vi.waitFor(() => expect(field.value).toBe(text))
    page.remove()
  },
)

test('what is typed right after the answer comes behind what waited for it, however busy the page is', async () => {
  const page = document.body.appendChild(document.createElement('div'))
  keepEarlyText(() => true)
  page.innerHTML = `<div data-document-id="new" data-format="docx"><i data-undecided></i><textarea></textarea></div>`
  const field = page.querySelector('textarea')!
  await userEvent.keyboard('Te')
  // Delays of up to 50 ms are held back, among them the one after which the holder looks again
  // whether the work is decided. So nothing but the key "a" can set off the giving: it finds "Te"
  // still waiting, has it given first and is then put behind it.
  const late: (() => void)[] = []
  const { setTimeout: wait } = window
  const busy = vi
    .spyOn(window, 'setTimeout')
    .mockImplementation(((work: () => void, delay = 0) => (delay > 50 ? wait(work, delay) : late.push(work))) as never)
  field.focus()
  page.querySelector('i')!.remove()
  await userEvent.keyboard('a')
  busy.mockRestore()
  late.forEach((work) => work())
  await vi.waitFor(() => expect(field.value).toBe('Tea'))
  page.remove()
})

// The press comes while "1" is still held, and would move the caret to the second paragraph. So
// the holder gives "1" first and sends the press after it, even if the work is undecided, since a
// press within the loaded document means that the person goes on in it.
test.each(['undecided', 'just decided'])(
  'what is written before a press in a file (%s) stands where it was written',
  async (state) => {
    const page = document.body.appendChild(document.createElement('div'))
    page.innerHTML = `<div data-document-id="old"></div>`
    keepEarlyText(() => true)
    const surface = page.appendChild(document.createElement('div'))
    Object.assign(surface.dataset, { documentId: 'new', format: 'docx' })
    surface.innerHTML = `<i data-undecided></i><div contenteditable="true"><p>One</p><p>Two</p></div>`
    const [text, second] = [surface.querySelector('div')!, surface.querySelectorAll('p')[1]!]
    text.focus()
    await userEvent.keyboard('1')
    expect(text.innerText).not.toContain('1')
    if (state === 'just decided') surface.querySelector('i')!.remove()
    // The position is at the left edge of the paragraph, so the caret lands in front of "Two" and
    // "2" makes it "2Two".
    await userEvent.click(second, { position: { x: 1, y: 8 } })
    surface.querySelector('i')?.remove()
    await userEvent.keyboard('2')
    await vi.waitFor(() =>
      expect([...surface.querySelectorAll('p')].map((one) => one.innerText)).toEqual(['1One', '2Two']),
    )
    page.remove()
  },
)
