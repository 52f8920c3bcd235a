/*
 * Mounts the source editor in a real page, drives it with key presses, clicks and input-method
 * events, and compares text, selection, styles or scroll position with what is expected. Tests
 * that need an editor go through open(), which keeps a text buffer beside the view and feeds it
 * from the reported changes, so a text check proves the reports and not just the display. Offsets
 * given to select() count in that text, line breaks included. Styles and scrolling settle late, so
 * those checks poll or wait for frames. The cases for smallestChange need no editor and call it
 * directly.
 */
import { mount } from '@vue/test-utils'
import { cdp, userEvent } from 'vitest/browser'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { TextBuffer } from '../model'
import MarkdownSourceEditor from './MarkdownSourceEditor.vue'
import { smallestChange } from '../model'
import type { SourceChange } from './source-view'

/**
 * Editors still attached to the page. A leftover one could answer a document-wide query or hold
 * the focus in the next test.
 */
const mounted: { unmount(): void }[] = []
afterEach(() => {
  // splice(0) empties the list as it hands the wrappers out, so none is unmounted twice.
  for (const wrapper of mounted.splice(0)) wrapper.unmount()
})

/** A document that follows the view's changes, as the editor's session does. */
function open(text: string, props = {}) {
  // Changes through reported edits alone. A later setProps or setDocument does not reach it, so
  // text() then still gives the text built from the reports.
  let buffer = TextBuffer.of(text)
  const wrapper = mount(MarkdownSourceEditor, {
    attachTo: document.body,
    props: {
      modelValue: text,
      ...props,
      onChange: (changes: readonly SourceChange[]) => {
        // Each range is applied to the text that the changes before it have left. Several changes
        // in one report must therefore come in an order in which no earlier one shifts the offsets
        // of a later one.
        for (const { range, text: inserted } of changes) buffer = buffer.replace(range.start, range.end, inserted)
        // Answers with the whole new text at once, within the change handler, as the modelValue
        // prop is not updated here.
        wrapper.vm.acknowledge({ content: buffer.toString() })
      },
    },
  })
  mounted.push(wrapper)
  // Without an end this sets a caret. The focus is needed because the simulated keys go to
  // whatever element has it.
  const select = (start: number, end = start) => {
    wrapper.vm.setSelection({ start, end, direction: 'none' })
    wrapper.vm.focus()
  }
  const selection = () => {
    const { start, end } = wrapper.vm.getSelection()!
    return [start, end]
  }
  return { wrapper, select, selection, text: () => buffer.toString(), type: userEvent.keyboard }
}

it('settings at the top are no heading', async () => {
  const { wrapper } = open('---\ntitle: Tides\n---\n\n# Tides')
  // Takes the first span of a line, where the styling sits, or the line itself when it has none,
  // as with an empty line.
  const letters = () =>
    [...wrapper.element.querySelectorAll('.cm-line')].map((line) => line.querySelector('span') ?? line)
  const weights = () => letters().map((one) => getComputedStyle(one).fontWeight)
  // A busy machine reads the text after it is shown.
  await expect.poll(weights).toEqual(['400', '400', '400', '400', '600'])
})

// Under the plain CommonMark rule, a closing ** between punctuation and a letter does not count,
// so the first two rows would not be bold. They are expected to be bold here, while the quoted b
// between Latin letters stays plain and yields undefined.
it.each([
  ['**鍵（12番）**を返す', '鍵（12番）'],
  ['これは**「重点」**です', '「重点」'],
  ['これは**重点**です', '重点'],
  ['It is **bold**.', 'bold'],
  ['a**"b"**c', undefined],
])('%s is as bold as it will be', async (source, strong) => {
  const { wrapper } = open(source)
  // Leaves out the asterisks, which carry the mark class, so that the text compared is just the
  // words between them.
  const shown = () =>
    wrapper.element.querySelector('.qrn-kit-ui-markdown-source--strong:not(.qrn-kit-ui-markdown-source--mark)')
  await expect.poll(() => shown()?.textContent).toBe(strong)
})

describe('typing', () => {
  it('changes no line break that it does not touch', async () => {
    // Mixes three kinds of line break. A view that turned them all into one kind would change
    // places nobody typed in.
    const source = 'one\r\ntwo\nthree\r\n\rfour'
    const { select, type, text, selection, wrapper } = open(source)
    select(source.indexOf('three'))
    await type('x{Enter}y')
    // The new break is \r\n although the line above ends in \n, and that \n stays as it was.
    expect(text()).toBe('one\r\ntwo\nx\r\nythree\r\n\rfour')
    select(text().indexOf('four'))
    await type('{Backspace}')
    // Backspace takes the lone \r and leaves the \r\n before it whole.
    expect(text()).toBe('one\r\ntwo\nx\r\nythree\r\nfour')
    const undone = 'one\r\ntwo\nthree\r\nfour'
    wrapper.vm.setDocument({ content: undone })
    select(undone.indexOf('four'), undone.length)
    // Offsets count \r\n as two characters: "four" runs from 16 to 20 here. Counting each break as
    // one would give 13 to 17.
    expect(selection()).toEqual([undone.indexOf('four'), undone.length])
  })

  it('takes one word by a double click where no spaces part them', async () => {
    const { text, type, wrapper } = open('Old 合规管理流程 here')
    const line = wrapper.element.querySelector('.cm-line')!
    const word = document.createRange()
    // Characters 6 to 8 are 管理, the word in the middle of a run of six characters without spaces.
    word.setStart(line.firstChild!, 6)
    word.setEnd(line.firstChild!, 8)
    const [{ right, top, height }, box] = [word.getBoundingClientRect(), line.getBoundingClientRect()]
    // Clicks three pixels inside the right edge of the word, thus on its second character. The
    // position is relative to the line, hence the subtraction of the line's own corner.
    await userEvent.dblClick(line, { position: { x: right - 3 - box.left, y: top + height / 2 - box.top } })
    await type('新')
    expect(text()).toBe('Old 合规新流程 here')
  })

  it('what is typed over a line that a triple click chose stays a line of its own', async () => {
    const { text, type, wrapper, selection } = open('One\r\n\r\ntwo')
    const choose = () => userEvent.tripleClick(wrapper.element.querySelector('.cm-line')!)
    // A triple click must choose the line without its break. Otherwise typing "new" would join it
    // to the empty line below.
    await choose()
    await type('new')
    expect(text()).toBe('new\r\n\r\ntwo')
    await choose()
    // Plays an input method by hand: a key reported as "Process", then a provisional text, then
    // the final one that replaces it. This path differs from plain typing and must keep the line
    // break too.
    await cdp().send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Process', windowsVirtualKeyCode: 229 })
    await cdp().send('Input.imeSetComposition', { text: 'ほん', selectionStart: 2, selectionEnd: 2 })
    await cdp().send('Input.insertText', { text: '本' })
    await type('!')
    expect(text()).toBe('本!\r\n\r\ntwo')
    expect(selection()).toEqual([2, 2])
  })

  it('shows each line from the side of its first letter', async () => {
    const { select, type, wrapper } = open('- שלום\n- [x] שלום\nA שלום\n')
    select(0, 0)
    // Goes to the empty last line and types a Hebrew letter, so that a line gets its side while
    // being written.
    await type('{Control>}{End}{/Control}א')
    const lines: HTMLElement[] = [...wrapper.element.querySelectorAll('.cm-line')]
    // List marks and the x of a ticked box do not count as first letters. The line that starts
    // with A gets no dir at all, which reads as an empty string.
    expect(lines.map(({ dir }) => dir)).toEqual(['rtl', 'rtl', '', 'rtl'])
  })

  it('code keeps its side and its order', async () => {
    const { wrapper } = open('غ `-v` و\n\n```js\n// ملح\n```')
    await expect
      .poll(() => [...wrapper.element.querySelectorAll('bdi')].map((code) => code.textContent))
      .toEqual(['`-v`'])
    // The Arabic comment inside the fence gets no direction, though the same letters in prose
    // would turn the line.
    const lines: HTMLElement[] = [...wrapper.element.querySelectorAll('.cm-line')]
    expect(lines.map(({ dir }) => dir)).toEqual(['rtl', '', '', '', ''])
  })

  // The last column tells, for each pair of neighbouring cells, whether the first stands to the
  // right of the second. Three cells thus give two values.
  it.each([
    ['| a | غ | b |\n|---|---|---|\n| c | المطبخ | 12 |', '', [false, false]],
    ['| غ | a |\n|---|---|\n| Wi-Fi | 3 |\n| ب | 4 |', 'rtl', [true]],
  ])('the cells of a table stand in its order: %j', async (source, direction, fromRight) => {
    const { wrapper } = open(source)
    const lines = (): HTMLElement[] => [...wrapper.element.querySelectorAll('.cm-line')]
    // All rows share the direction of the table, so the row with "Wi-Fi" runs from the right
    // because the header starts with an Arabic letter.
    await expect.poll(() => lines().map(({ dir }) => dir)).toEqual(lines().map(() => direction))
    await expect.poll(() => lines()[2]!.querySelectorAll('bdi').length).toBe(fromRight.length + 1)
    // Index 2 is the first row below the header and the dashes. In the second table "Wi-Fi" must
    // have a larger left edge than "3", which gives [true].
    const places = [...lines()[2]!.querySelectorAll('bdi')].map((cell) => cell.getBoundingClientRect().left)
    expect(fromRight.map((_, index) => places[index]! > places[index + 1]!)).toEqual(fromRight)
  })

  it('reports several places at once in an order that fits', async () => {
    const { select, type, text } = open('a\n   b\n\tc\nd')
    // Offset 10 is the start of the last line. The selection ends there without covering any of
    // it, so "d" is not indented.
    select(0, 10)
    await type('{Tab}')
    expect(text()).toBe('  a\n     b\n  \tc\nd')
    await type('{Shift>}{Tab}{/Shift}')
    await type('{Shift>}{Tab}{/Shift}')
    // The line of "b" goes from five spaces to three to one. The line of "a" has nothing left to
    // lose at the second step and stays.
    expect(text()).toBe('a\n b\nc\nd')
  })

  it('a closing bracket stands below the line that it closes', async () => {
    const { select, type, text } = open('', { language: 'json' })
    select(0)
    // A doubled { or [ is how the keyboard syntax writes a single one. The indentation is not
    // typed: Enter adds it, and a closing bracket takes its line back.
    await type('{{{Enter}"a": [[{Enter}1{Enter}]{Enter}}')
    expect(text()).toBe('{\n  "a": [\n    1\n  ]\n}')
  })

  // The fence moves back to where the open one began, column 0 or the two spaces of the list item.
  // In the last row no fence is open, so the two spaces stay.
  it.each([
    ['```py\nif a:\n    b\n    ', '```py\nif a:\n    b\n```'],
    ['- ```\n  a\n      ', '- ```\n  a\n  ```'],
    ['a\n\n  ', 'a\n\n  ```'],
  ])('a fence below indented code ends it: %j', async (source, expected) => {
    const { select, type, text } = open(source)
    select(source.length)
    await type('```')
    expect(text()).toBe(expected)
  })

  it('HTML is what was typed, without tags that come by themselves', async () => {
    const { select, type, text } = open('')
    select(0)
    // The two spaces before "b" come from Enter after the opening tag, and the closing tag moves
    // back by itself. A tag closed automatically would appear twice in the result.
    await type('<b>a</b>{Enter}<details>{Enter}b{Enter}</details>{Enter}c')
    expect(text()).toBe('<b>a</b>\n<details>\n  b\n</details>\nc')
  })

  // The bar marks the caret and is taken out before the text is opened. Python goes four spaces
  // deeper after a colon, even where the code shows no indentation yet; in the shell row the new
  // line just keeps the indentation above it.
  it.each([
    ['```python\nif a:\n    b|\n```', '```python\nif a:\n    b\n    if c:\n        d\n```'],
    ['```python\nif 0: e|\n```', '```python\nif 0: e\nif c:\n    d\n```'],
    ['```sh\nif a\n    b|\n```', '```sh\nif a\n    b\n    if c:\n    d\n```'],
  ])('code goes on being indented as it is: %j', async (source, expected) => {
    const { select, type, text } = open(source.replace('|', ''))
    // On a busy machine, code is only read on when somebody goes into it.
    await vi.waitFor(() => {
      select(source.indexOf('|'))
      // A coloured keyword shows that the code has been parsed, which the indentation relies on.
      // The query covers the whole document, so no earlier editor may still be there.
      expect(document.querySelector('.qrn-kit-ui-markdown-code--keyword')).not.toBeNull()
    })
    await type('{Enter}if c:{Enter}d')
    expect(text()).toBe(expected)
  })

  // The first Enter starts a new item or quoted line, the second gives it up and leaves one level.
  // Outside, an empty line is put in, since Markdown would read text right below as part of the
  // item or quote. Leaving a nested list makes "c" an item of the outer one and needs no empty
  // line.
  it.each([
    ['- a', '- a\n\nc'],
    ['- a\n- b', '- a\n- b\n\nc'],
    ['1. a\n2. b\n3. [ ] d', '1. a\n2. b\n3. [ ] d\n\nc'],
    ['- a\n- b\n  - d\n  - e', '- a\n- b\n  - d\n  - e\n- c'],
    ['> - a\n> - [ ] b', '> - a\n> - [ ] b\n>\n> c'],
    ['> a', '> a\n\nc'],
    ['> a\n> > b', '> a\n> > b\n>\n> c'],
  ])('a second Enter ends the list or quote: %j', async (source, expected) => {
    const { select, type, text } = open(source)
    select(source.length)
    await type('{Enter}{Enter}c')
    expect(text()).toBe(expected)
  })

  // The indented end of a formula does not carry over, so "b" starts at column 0. List text keeps
  // its two spaces and code its four.
  it.each([
    ['$$\n    a\n    $$', '$$\n    a\n    $$\n\nb'],
    ['- a\n\n  c', '- a\n\n  c\n\n  b'],
    ['    a', '    a\n\n    b'],
    ['```\n    a', '```\n    a\n\n    b'],
  ])('only lists and code stay indented below an empty line: %j', async (source, expected) => {
    const { select, type, text } = open(source)
    select(source.length)
    await type('{Enter}{Enter}b')
    expect(text()).toBe(expected)
  })

  // The moved item is numbered for its new list: 2 becomes 1 below "a", but stays 2 where "c"
  // already is number 1. In plain text Tab just adds two spaces.
  it.each([
    ['- a\n- ', '- a\n  - b'],
    ['1. a\n2. ', '1. a\n   1. b'],
    ['1. a\n   1. c\n\n2. ', '1. a\n   1. c\n\n   2. b'],
    ['a ', 'a   b'],
  ])('Tab behind the mark of an item moves the item in: %j', async (source, expected) => {
    const { select, type, text } = open(source)
    select(source.length)
    await type('{Tab}b')
    expect(text()).toBe(expected)
  })

  // The item goes straight to the column of the item around it, even from four spaces deep, and
  // takes the next number there: 2 under "b" becomes 3.
  it.each([
    ['1. a\n2. b\n   1. c\n   2. |', '1. a\n2. b\n   1. c\n3. x'],
    ['- a\n  text\n    - b|', '- a\n  text\n- bx'],
  ])('Shift and Tab move an item out beside the one around it: %j', async (source, expected) => {
    const { select, type, text } = open(source.replace('|', ''))
    select(source.indexOf('|'))
    await type('{Shift>}{Tab}{/Shift}x')
    expect(text()).toBe(expected)
  })

  it('selected steps move into the one above, and out again', async () => {
    const source = '1. a\n2. b\n   - c\n3. d\n'
    const { select, type, text } = open(source)
    // Offset 5 is the start of "2. b". Its child "c" moves along, and the numbers start anew at 1
    // and 2, to become 2 and 3 again on the way out.
    select(5, source.length)
    await type('{Tab}')
    expect(text()).toBe('1. a\n   1. b\n      - c\n   2. d\n')
    await type('{Shift>}{Tab}{/Shift}')
    expect(text()).toBe(source)
  })
})

describe('keys', () => {
  it('of Markdown are commands for the editor', async () => {
    const { wrapper, select, type, text } = open('word')
    select(0, 4)
    await type(
      '{Control>}b{/Control}{Control>}i{/Control}{Control>}k{/Control}{Control>}z{/Control}{Control>}{Shift>}Z{/Shift}{/Control}{Control>}y{/Control}',
    )
    // The view just reports these keys and leaves the text alone, undo included. Both
    // Control+Shift+Z and Control+Y mean redo.
    expect(wrapper.emitted('command')).toEqual([['bold'], ['italic'], ['link'], ['undo'], ['redo'], ['redo']])
    expect(text()).toBe('word')
  })

  it('do nothing in a read-only or JSON text', async () => {
    const reading = open('word', { readonly: true })
    reading.select(0, 4)
    // Typed before the second editor opens, which then takes the focus.
    await reading.type('{Control>}b{/Control}x{Tab}')
    const json = open('{"a": 1}', { language: 'json' })
    json.select(8)
    await json.type('{Control>}b{/Control}{Tab}')
    // emitted() gives undefined for an event that never fired. In JSON the Markdown command is
    // missing but Tab still writes two spaces.
    expect([reading.text(), reading.wrapper.emitted('command'), json.wrapper.emitted('command'), json.text()]).toEqual([
      'word',
      undefined,
      undefined,
      '{"a": 1}  ',
    ])
  })
})

it.each([
  ['abcdefg', 'abcXYefg', { start: 3, end: 4, insert: 'XY' }],
  ['a\r\nb', 'a\r\n\r\nb', { start: 1, end: 1, insert: '\r\n' }],
  ['a\rb', 'a\r\nb', { start: 1, end: 2, insert: '\r\n' }],
  ['aaa', 'aa', { start: 2, end: 3, insert: '' }],
  ['same', 'same', { start: 4, end: 4, insert: '' }],
])('finds what differs between %j and %j', (before, after, change) => {
  const found = smallestChange(before, after)
  // Checks that the change leads to the wanted text, not that it sits at the place in the row: in
  // "aaa" any one of the letters may go.
  expect(before.slice(0, found.start) + found.insert + before.slice(found.end)).toBe(after)
  // Size is what is removed plus what is inserted, with one character of leeway. For "abcdefg"
  // that is 1 + 2 + 1, so at most 4, which rules out replacing the whole text.
  expect(found.end - found.start + found.insert.length).toBeLessThanOrEqual(
    change.end - change.start + change.insert.length + 1,
  )
})

it('keeps the line in place in which somebody types while text comes above it', async () => {
  const lines = Array.from({ length: 300 }, (_, index) => `Line ${index}`)
  const { wrapper, text } = open(lines.join('\n'))
  const element = wrapper.element as HTMLElement
  // Ties the editor to the size of the window, so that its own scroller moves and not the page.
  element.style.cssText = 'position: fixed; inset: 0'
  const offset = lines.slice(0, 150).join('\n').length
  wrapper.vm.focus()
  wrapper.vm.setSelection({ start: offset, end: offset, direction: 'none' }, true)
  const scroller = element.querySelector('.cm-scroller')!
  // Measures the caret on the screen, as scrollTop itself has to change when 100 lines arrive
  // above.
  const place = () => getSelection()!.getRangeAt(0).getBoundingClientRect().top
  await expect.poll(() => scroller.scrollTop).toBeGreaterThan(1000)
  await new Promise(requestAnimationFrame)
  const before = place()
  // A busy page hears of all at once.
  document.execCommand('insertText', false, 'x')
  // Lets waiting microtasks run, such as observers of DOM changes, before the new text is built
  // from text().
  await Promise.resolve()
  await wrapper.setProps({ modelValue: 'New\n'.repeat(100) + text() })
  document.execCommand('insertText', false, 'y')
  // With 0 digits the caret may be off by less than half a pixel.
  await expect.poll(place).toBeCloseTo(before, 0)
})

it('stays at its lines while a word is replaced everywhere', async () => {
  const text = Array.from({ length: 900 }, (_, index) => `Line ${index} ${'with words '.repeat(index % 40)}`).join('\n')
  const { wrapper } = open(text)
  const element = wrapper.element as HTMLElement
  element.style.cssText = 'position: fixed; inset: 0'
  const offset = text.indexOf('Line 600')
  wrapper.vm.setSelection({ start: offset, end: offset, direction: 'none' }, true)
  const place = () => {
    const lines = Array.from(element.querySelectorAll('.cm-line'))
    return lines.find((line) => / 600 /.test(line.textContent))?.getBoundingClientRect().top ?? -1
  }
  await expect.poll(place).toBeGreaterThan(0)
  // The second callback runs a frame later, when work queued for the first has been done.
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  const before = place()
  // Changes all 900 lines at once, so no untouched line is left to hold on to.
  await wrapper.setProps({ modelValue: text.replaceAll('Line', 'Row') })
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  expect(place()).toBeCloseTo(before, 0)
})

it('leaves the view where it is when the place to be shown is in sight', async () => {
  const text = 'Line\n'.repeat(300)
  const { wrapper } = open(text)
  const element = wrapper.element as HTMLElement
  element.style.cssText = 'position: fixed; inset: 0'
  const scroller = element.querySelector('.cm-scroller')!
  const show = (line: number) => {
    const offset = 'Line\n'.length * line
    wrapper.vm.setSelection({ start: offset, end: offset, direction: 'none' }, 'ifHidden')
  }
  show(150)
  await expect.poll(() => scroller.scrollTop).toBeGreaterThan(1000)
  const before = scroller.scrollTop
  show(152)
  await new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))
  expect(scroller.scrollTop).toBe(before)
  // The room above the first line comes with it.
  wrapper.vm.focus()
  await userEvent.keyboard('{Control>}{Home}{/Control}')
  await expect.poll(() => scroller.scrollTop).toBe(0)
})

it('shows the data of a picture as one sign, so that what follows is written where it is clicked', async () => {
  // About 96,000 characters of data, which are to appear as a single … in the line.
  const picture = `![](data:image/png;base64,${'iVBORw0KGgo/'.repeat(8000)})`
  const { wrapper, text } = open(`One\n\n${picture}\n\n## Next\n\nLast\n`)
  const lines = () => Array.from((wrapper.element as HTMLElement).querySelectorAll('.cm-line'))
  expect(lines()[2]!.textContent).toBe('![](data:image/png;base64,…)')
  await userEvent.click(lines()[4]!)
  // Goes up two lines from the heading to the picture. End must land behind the closing bracket
  // for the caption to follow the full data in the text.
  await userEvent.keyboard('{End}!{ArrowUp}{ArrowUp}{End} Caption')
  expect(text()).toBe(`One\n\n${picture} Caption\n\n## Next!\n\nLast\n`)
  // Puts the picture behind other words through setDocument, and expects the short form at once,
  // without polling.
  wrapper.vm.setDocument({ content: text().replace('One', `One ${picture}`) })
  expect(lines()[0]!.textContent).toBe('One ![](data:image/png;base64,…)')
})
