/*
 * Drives the comment panel and its marks in a real browser, mostly by keyboard, and checks the
 * emitted events, the focus and what the fields hold; a few tests call the HTML and date helpers
 * directly. Panels are mounted into the page itself, and results that Vue renders later are polled
 * for. Where drafts matter, a small component calls provideCommentDrafts in its setup and renders
 * the panel below it, so the drafts live longer than the panel. The shared `view` has to hold
 * whatever a test leaves mounted, because the cleanup after each test unmounts just that.
 */
import { mount } from '@vue/test-utils'
import { defineComponent, h, ref, shallowRef } from 'vue'
import type { VueWrapper } from '@vue/test-utils'
import { createEditorI18n } from '@/ui/base'
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import type { CommentItem } from './comment'
import { commentDate } from './comment-date'
import type { MentionProvider } from './mentions'
import type { MentionRange } from './rich-text'
import { htmlToRichRuns, richRunsToHtml } from './rich-text'
import type { CommentRun } from './rich-text'
import { type CommentDrafts, provideCommentDrafts } from './comment-drafts'
import UiCommentMarker from './UiCommentMarker.vue'
import UiCommentsEditor from './UiCommentsEditor.vue'

let view: VueWrapper | undefined
// The helpers below search the whole document, so a menu left in the overlay root would be found
// by the next test. replaceChildren without arguments empties that root.
afterEach(() => {
  view?.unmount()
  document.querySelector('.qrn-kit-ui-overlay-root')?.replaceChildren()
})

/**
 * `mentions` is filled by the call: pass an empty array and read it afterwards.
 */
const read = (html: string, mentions?: MentionRange[]) =>
  htmlToRichRuns(new DOMParser().parseFromString(html, 'text/html').body, mentions)
/**
 * Writes the text and the names of its formats, without their values: a red "a" on yellow reads "a
 * color highlight". The names come in the order of the run's keys, so that order is part of what
 * the table expects.
 */
const written = ({ text, ...format }: CommentRun) => [text, ...Object.keys(format)].join(' ')

// One string stands for one line of text, with its runs joined by "|". Neighbours with equal
// formats have to come back as one run, which is why three ways to say bold give "abc bold".
test.each([
  ['lines of an editor', '<div>a</div><div><br></div><div>b</div>', ['a', '', 'b']],
  ['a break between texts', 'a<br>b', ['a', 'b']],
  ['formats that are the same', '<b>a</b><strong>b</strong><span style="font-weight: 700">c</span>', ['abc bold']],
  ['formats inside one another', '<i>a<u>b</u></i>', ['a italic|b italic underline']],
  ['colours', '<span style="color: red; background-color: #ff0">a</span>', ['a color highlight']],
  ['links', '<a href="https://a.example">a</a><a href="javascript:alert(1)">b</a>', ['a href|b']],
  ['no program', 'a<script>b</script><style>c</style><img src=x onerror=alert(1)>', ['a']],
  ['nothing', '', ['']],
])('reads %s', (_, html, expected) => {
  expect(read(html).map(({ runs }) => runs.map(written).join('|'))).toEqual(expected)
  // What is written is read back the same.
  expect(read(richRunsToHtml(read(html)))).toEqual(read(html))
})

test('reads the mentions that still say their label', () => {
  const mention = (text: string) =>
    `<span data-mention-id="n" data-mention-kind="person" data-mention-label="@Noor">${text}</span>`
  const mentions: MentionRange[] = []
  read(`<div>a</div><div>ask ${mention('@Noor')} ${mention('@Noo')}</div>`, mentions)
  expect(mentions).toEqual([{ kind: 'person', id: 'n', label: '@Noor', start: 6, end: 11 }])
})

test('says when something was written', () => {
  const i18n = createEditorI18n({ locale: 'en' })
  // The day before the month and the 24-hour clock expected below belong to this region, so it is
  // pinned.
  vi.spyOn(i18n, 'region', 'get').mockReturnValue('en-GB')
  // Months count from 0, so 4 is May. `say` builds its dates in local time as well, which keeps
  // the results the same in every time zone. 23:00 on the 19th is just 13 hours before this noon
  // and still has to read "Yesterday": the calendar day decides, not 24 hours.
  const now = new Date(2026, 4, 20, 12)
  const say = (...parts: [number, number, number, number]) => commentDate(new Date(...parts).toISOString(), i18n, now)
  expect([
    say(2026, 4, 20, 9),
    say(2026, 4, 19, 23),
    say(2026, 4, 2, 9),
    say(2025, 4, 2, 9),
    commentDate('?', i18n),
  ]).toEqual(['09:00', 'Yesterday 23:00', '2 May', '2 May 2025', undefined])
})

/**
 * Answers by the beginning of the name: "N" finds both, "No" just Noor. The labels come without
 * "@", whereas the emitted mention carries it.
 */
const provider: MentionProvider = {
  search: async ({ query }) =>
    ['Noor', 'Nils'].filter((label) => label.startsWith(query)).map((label) => ({ kind: 'person', id: label, label })),
}
const items: CommentItem[] = [
  { id: 'a', text: 'first', authorName: 'Chen' },
  { id: 'b', parentId: 'a', text: 'answer', authorName: 'Noor', canDelete: false, canReply: false },
]
/**
 * Attached to the page because focus and real key presses need an element in the document. Given
 * props replace the defaults, `items` included.
 */
const show = (props: object = {}) =>
  (view = mount(UiCommentsEditor, { attachTo: document.body, props: { items, mentionProvider: provider, ...props } }))
const options = () => [...document.querySelectorAll('[role="option"]')].map((option) => option.textContent!.trim())

test.each([
  ['with formats', 'word', 'NNoor'],
  ['as plain text', undefined, 'NNoor'],
])('a comment with a mention is written by keyboard, %s', async (_, presentation, found) => {
  const panel = show({ presentation })
  await userEvent.tab()
  await userEvent.keyboard('Ask @No')
  // The search answers in a later promise, so the option is waited for. Enter pressed before that
  // would not be taken by the list and would go to the field.
  await expect.poll(options).toEqual([found])
  // The focus stays in the field while the list is open; the active option is just pointed at by
  // its id.
  expect(document.activeElement!.getAttribute('aria-activedescendant')).toBe(
    document.querySelector('[role="option"]')!.id,
  )
  await userEvent.keyboard('{Enter}')
  await userEvent.keyboard('now')
  expect(options()).toEqual([])
  // Enter with Control is not taken by the mention list, so it is free to send the comment.
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  const [text, parentId, richText, mentions] = panel.emitted('add')![0] as unknown[]
  expect([text, parentId, !!richText]).toEqual(['Ask @Noor now', undefined, presentation === 'word'])
  expect(mentions).toEqual([{ kind: 'person', id: 'Noor', label: '@Noor', start: 4, end: 9 }])
  expect(document.activeElement!.textContent).toBe('')
})

/**
 * Returns the first match whose trimmed text begins with `text`. Despite the `!` it is undefined
 * when nothing matches, and the polls with toBeTruthy rely on that.
 */
const find = (selector: string, text = '') =>
  [...document.querySelectorAll<HTMLElement>(selector)].find((node) => node.textContent!.trim().startsWith(text))!

test('a thread is answered, changed and resolved by keyboard', async () => {
  const panel = show({ showComposer: false })
  find('button', 'Reply').focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => document.activeElement?.tagName).toBe('TEXTAREA')
  await userEvent.keyboard('Thanks')
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  expect(panel.emitted('select')).toEqual([[items[1]]])
  // The answer carries the id of the comment it was begun at, here "b", which is itself an answer.
  // Finding the thread it belongs to is left to whoever handles the event.
  expect(panel.emitted('add')![0]!.slice(0, 2)).toEqual(['Thanks', 'b'])

  // Looked up anew at each use, since rendering may have replaced the button.
  const more = () => find('[data-comment-id="a"] [aria-haspopup]')
  const choose = async (label: string) => {
    more().focus()
    await userEvent.keyboard('{Enter}')
    // The menu opens after the key press. The selector takes each role that begins with
    // "menuitem", so entries that can be checked are found too.
    await expect.poll(() => find('[role^="menuitem"]', label)).toBeTruthy()
    find('[role^="menuitem"]', label).focus()
    await userEvent.keyboard('{Enter}')
  }
  await choose('Edit')
  await expect.poll(() => document.activeElement?.tagName).toBe('TEXTAREA')
  // The field opens with the old text, so it is selected first and typing replaces it.
  await userEvent.keyboard('{Control>}a{/Control}new')
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  expect(panel.emitted('update')![0]!.slice(0, 3)).toEqual([items[0], 'new', false])
  // When the edit is sent its field is gone, and the focus has to return to the button that opened
  // the menu. Otherwise a keyboard user would lose their place.
  await expect.poll(() => document.activeElement).toBe(more())
  await choose('Resolve thread')
  // The text is "first" again, not "new": the panel emits changes and leaves `items` to its host,
  // which passed nothing new here.
  expect(panel.emitted('update')![1]!.slice(0, 3)).toEqual([items[0], 'first', true])
})

test('an answer to a thread that is resolved meanwhile waits in its field until that is open again', async () => {
  const panel = show({ showComposer: false })
  find('button', 'Reply').click()
  await expect.poll(() => document.activeElement?.tagName).toBe('TEXTAREA')
  await userEvent.keyboard('Thanks')
  // Passes a changed copy, because `items` is shared by the other tests.
  const resolve = (done: boolean) => panel.setProps({ items: [{ ...items[0]!, done }, items[1]!] })
  await resolve(true)
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  // Sending to a resolved thread emits nothing and leaves the text where it is. Once the thread is
  // open, the same keys send it without typing again.
  expect([panel.emitted('add'), panel.find('textarea').element.value]).toEqual([undefined, 'Thanks'])
  await resolve(false)
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  expect(panel.emitted('add')![0]![0]).toBe('Thanks')
})

test('a draft that could not be stored stays', async () => {
  // Rejects on each call, as a store that can't be reached would.
  const submitNewComment = vi.fn(async () => Promise.reject(new Error('offline')))
  const panel = show({ submitNewComment, composerFields: [{ id: 'kind', label: 'Kind', options: [] }] })
  const post = () => find('button', 'Comment') as HTMLButtonElement
  expect(post().disabled).toBe(true)
  // Spaces alone count as no text, so the button has to stay disabled.
  await panel.find('textarea').setValue('  ')
  expect(post().disabled).toBe(true)
  await panel.find('textarea').setValue('Hello')
  post().click()
  await expect.poll(() => post().disabled).toBe(false)
  // The arguments are the text, no rich text, no mentions and no chosen categories, although a
  // category field is offered.
  expect(submitNewComment).toHaveBeenCalledWith('Hello', undefined, [], {})
  expect(panel.find('textarea').element.value).toBe('Hello')
  expect(panel.emitted('add')).toBeUndefined()
})

test.each([undefined, 'word'])(
  'what others keep out of a shared document stays in its field (%s)',
  async (presentation) => {
    const sharing = { latestEdit: 'before' }
    const shown = ref(items)
    let drafts: CommentDrafts
    let isHeld = true
    let count = 0
    // While `isHeld` is true the edit leaves `latestEdit` as it was, which is how a refusal at
    // once looks to the drafts. Otherwise it gets a new name, "edit 1", "edit 2" and so on, by
    // which takeBack can name it later.
    const write = () => isHeld || (sharing.latestEdit = `edit ${++count}`)
    const shared = defineComponent(() => {
      // Runs in setup, so `drafts` has a value only after the mount below.
      drafts = provideCommentDrafts(() => sharing)
      return () => h(UiCommentsEditor, { items: shown.value, presentation, onAdd: write, onUpdate: write })
    })
    view = mount(shared, { attachTo: document.body })
    const field = (place: string) => find(`${place} :is(textarea, [contenteditable])`)
    const textOf = (place: string) => {
      const node = field(place) as HTMLTextAreaElement | undefined
      // A textarea has a `value`; an editable element has none and is read by its text. Undefined
      // means that no field is there.
      return node && (node.value ?? node.textContent)
    }
    const submit = '{Control>}{Enter}{/Control}'
    // Waits for one frame. After a refusal the text is expected to stay, and a poll for it would
    // succeed before the panel had a chance to clear it.
    const settle = () => new Promise(requestAnimationFrame)
    const places = {
      comment: '.qrn-kit-ui-comments-editor__composer',
      answer: '.qrn-kit-ui-comments-editor__inline-reply',
      change: '[data-comment-id="a"]',
    }
    const open = {
      comment: () => undefined,
      answer: () => find('li button', 'Reply').click(),
      async change() {
        find('[data-comment-id="a"] [aria-haspopup]').click()
        await expect.poll(() => find('[role^="menuitem"]', 'Edit')).toBeTruthy()
        find('[role^="menuitem"]', 'Edit').click()
      },
    }
    // Each use goes through the same steps: refused at once, sent, taken back, sent again. The
    // last sending clears the place, so the next use begins without a leftover draft.
    for (const use of ['comment', 'answer', 'change'] as const) {
      const place = places[use]
      isHeld = true
      await open[use]()
      await expect.poll(() => field(place)).toBeTruthy()
      field(place).focus()
      // Selecting all first matters for a change, whose field opens with "first"; with it all
      // three uses hold "Why?".
      await userEvent.keyboard(`{Control>}a{/Control}Why?${submit}`)
      await settle()
      expect(textOf(place), `${use} refused at once`).toBe('Why?')
      isHeld = false
      await userEvent.keyboard(submit)
      // A sent comment leaves an empty composer, while an answer or a change may close its field.
      // Both count as ''.
      await expect.poll(() => textOf(place) ?? '').toBe('')
      drafts!.takeBack(sharing.latestEdit)
      await expect.poll(() => textOf(place), { message: `${use} taken out again` }).toBe('Why?')
      field(place).focus()
      await userEvent.keyboard(submit)
      await expect.poll(() => textOf(place) ?? '').toBe('')
    }
  },
)

/**
 * The values come in the order of the page, the composer before the answers.
 */
const fieldsIn = (place = '') =>
  [...document.querySelectorAll<HTMLTextAreaElement>(`${place} textarea`)].map(({ value }) => value)

test('what was being written about one cell comes back there, and about no other', async () => {
  const subject = ref<string>()
  const shared = defineComponent(() => {
    provideCommentDrafts()
    // The key makes a new panel for each cell, so the text can come back only through the drafts
    // of the component around it, which stays mounted.
    return () => subject.value && h(UiCommentsEditor, { items: [], subject: subject.value, key: subject.value })
  })
  view = mount(shared, { attachTo: document.body })
  const openAt = async (cell: string | undefined) => {
    subject.value = cell
    // A fixed wait, because the same function serves the cell where no text may appear, and an
    // empty field gives nothing to poll for.
    await new Promise((resolve) => setTimeout(resolve, 50))
    return fieldsIn()
  }
  await openAt('A3')
  find('textarea').focus()
  await userEvent.keyboard('Why?')
  await openAt(undefined)
  expect([await openAt('B13'), await openAt('A3')]).toEqual([[''], ['Why?']])
})

test('who writes about a slide hears when others delete it, and not when another one is shown', async () => {
  const wrapper = mount(UiCommentsEditor, {
    attachTo: document.body,
    props: { items: [], subject: 'money', subjects: ['plan', 'money', 'work'] },
  })
  view = wrapper
  const isTold = () => wrapper.find('[role=alert]').exists()
  find('textarea').focus()
  await userEvent.keyboard('How much?')
  // "money" is still among the `subjects`, so showing another slide and coming back must raise no
  // alert. Further down it is missing from the list, and that is what makes the difference.
  await wrapper.setProps({ subject: 'plan' })
  await wrapper.setProps({ subject: 'money' })
  expect(isTold()).toBe(false)
  await wrapper.setProps({ subject: 'work', subjects: ['plan', 'work'] })
  expect(isTold()).toBe(true)
  // With the text gone there is nothing left to warn about.
  await userEvent.keyboard('{Control>}a{/Control}{Delete}')
  await expect.poll(isTold).toBe(false)
})

test('a new comment comes back with its category, also when it had to wait for earlier edits', async () => {
  // Replaced by the resolver of the promise that `onAdd` makes, so the test decides when the
  // waiting edit is refused.
  let refuse: (outcome: { status: string }) => void = () => {}
  const sharing: { latestEdit?: string; delayedEdit?: Promise<{ status: string }> } = {}
  let drafts: CommentDrafts
  let isLate = false
  // An edit is either made at once, with a name in `latestEdit`, or has to wait, with a promise in
  // `delayedEdit`. The two are taken back in different ways below.
  const onAdd = vi.fn(() => {
    if (isLate) sharing.delayedEdit = new Promise((resolve) => (refuse = resolve))
    else sharing.latestEdit = 'edit'
  })
  const composerFields = [{ id: 'kind', label: 'Kind', options: [{ value: 'legal', label: 'Legal' }] }]
  const shared = defineComponent(() => {
    drafts = provideCommentDrafts(() => sharing)
    return () => h(UiCommentsEditor, { items: [], composerFields, onAdd })
  })
  view = mount(shared, { attachTo: document.body })
  find('.qrn-kit-ui-comments-editor__composer-field button').focus()
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => find('[role^="menuitem"]', 'Legal')).toBeTruthy()
  find('[role^="menuitem"]', 'Legal').click()
  find('textarea').focus()
  await userEvent.keyboard('Why?')
  // The loop assigns the outer `isLate`, which `onAdd` reads. Text and category are entered once,
  // before the loop; the second round sends what the first brought back.
  for (isLate of [false, true]) {
    await userEvent.keyboard('{Control>}{Enter}{/Control}')
    await expect.poll(() => fieldsIn()).toEqual([''])
    if (isLate) refuse({ status: 'rejected' })
    else drafts!.takeBack('edit')
    await expect.poll(() => fieldsIn()).toEqual(['Why?'])
    // In the second round this shows that the category came back with the text, since nobody chose
    // it again.
    expect(onAdd.mock.lastCall!.at(-1)).toEqual({ kind: 'legal' })
    find('textarea').focus()
  }
})

test('what was written outlives its panel, and the start of another answer', async () => {
  const isShown = ref(true)
  const threads: CommentItem[] = [...items, { id: 'c', text: 'second thread' }]
  let drafts: CommentDrafts
  const unsent = () => drafts.unsent().map(({ text }) => text)
  const editor = defineComponent(() => {
    drafts = provideCommentDrafts()
    return () => isShown.value && h(UiCommentsEditor, { items: threads })
  })
  view = mount(editor, { attachTo: document.body })
  const write = async (text: string) => {
    // click() doesn't move the focus by itself, so the earlier field with its text stays active
    // until the new one takes over. Typing before that would go into the wrong field.
    await expect.poll(() => (document.activeElement as HTMLTextAreaElement).value).toBe('')
    await userEvent.keyboard(text)
  }
  find('textarea').focus()
  await write('new')
  find('[data-comment-id="b"] button', 'Reply').click()
  await write('one')
  find('[data-comment-id="c"] button', 'Reply').click()
  await write('two')
  expect(fieldsIn()).toEqual(['new', 'one', 'two'])
  expect(unsent()).toEqual(['new', 'one', 'two'])
  // Removes the panel but not the component that provides the drafts, so `unsent` still has all
  // three.
  isShown.value = false
  await expect.poll(() => fieldsIn()).toEqual([])
  // Sorted because just the contents matter once the panel is gone.
  expect(unsent().toSorted()).toEqual(['new', 'one', 'two'])
  isShown.value = true
  await expect.poll(() => fieldsIn()).toEqual(['new', 'one', 'two'])
  // What is given up or sent doesn't come again.
  find('[data-comment-id="b"] button', 'Cancel').click()
  await expect.poll(() => fieldsIn()).toEqual(['new', 'two'])
  find('[data-comment-id="c"] textarea').focus()
  await userEvent.keyboard('{Control>}{Enter}{/Control}')
  await expect.poll(() => fieldsIn()).toEqual(['new'])
  expect(unsent()).toEqual(['new'])
  // Closed and opened once more to show that the cancelled and the sent answer are gone from the
  // drafts too, not just from the page.
  isShown.value = false
  await expect.poll(() => fieldsIn()).toEqual([])
  isShown.value = true
  await expect.poll(() => fieldsIn()).toEqual(['new'])
})

test('Escape throws nothing away, and whoever is done sends all that was written', async () => {
  const sent: unknown[] = []
  let drafts: CommentDrafts
  const events = {
    onAdd: (text: string, parentId?: string) => sent.push([text, parentId]),
    onUpdate: (item: CommentItem, text: string) => sent.push([text, item.id]),
  }
  const editor = defineComponent(() => {
    drafts = provideCommentDrafts()
    return () => h(UiCommentsEditor, { items, cancelable: true, ...events })
  })
  view = mount(editor, { attachTo: document.body })
  find('textarea').focus()
  await userEvent.keyboard('new{Escape}')
  find('[data-comment-id="b"] button', 'Reply').click()
  await expect.poll(() => document.activeElement?.matches('[data-comment-id="b"] textarea')).toBe(true)
  await userEvent.keyboard('answer{Escape}')
  // Escape leaves the field for the comment that is answered, and the text stays behind in its
  // field.
  expect(document.activeElement?.matches('[data-comment-id="b"]')).toBe(true)
  expect(fieldsIn()).toEqual(['new', 'answer'])
  // Each draft brings its own `send`, awaited one after the other, so `sent` has a fixed order.
  for (const { send } of drafts!.unsent()) await send!()
  expect(sent).toEqual([
    ['new', undefined],
    ['answer', 'b'],
  ])
  await expect.poll(() => fieldsIn()).toEqual([''])
})

test('what was begun is there again after a while in which nothing could be written', async () => {
  const panel = show({})
  find('textarea').focus()
  await userEvent.keyboard('new')
  find('[data-comment-id="b"] button', 'Reply').click()
  await expect.poll(() => document.activeElement?.matches('[data-comment-id="b"] textarea')).toBe(true)
  await userEvent.keyboard('answer')
  // While another comment is stored, people write on.
  await panel.setProps({ disabled: true })
  // `disabled` keeps the fields and their text, whereas `readonly` takes the fields away. What was
  // begun has to outlast both.
  expect(fieldsIn()).toEqual(['new', 'answer'])
  await panel.setProps({ disabled: false, readonly: true })
  expect(fieldsIn()).toEqual([])
  await panel.setProps({ readonly: false })
  await expect.poll(() => fieldsIn()).toEqual(['new', 'answer'])
})

test('whoever answers a thread that somebody else deletes goes on with a comment of their own', async () => {
  const threads = shallowRef<CommentItem[]>([{ id: 'a', text: 'first thread' }])
  const editor = defineComponent(() => {
    const hasComment = (id: string) => threads.value.some((thread) => thread.id === id)
    // Tells the drafts whether a comment still exists, so that an answer whose thread is gone can
    // be told from one that is merely not shown.
    provideCommentDrafts(undefined, undefined, hasComment)
    return () => h(UiCommentsEditor, { items: threads.value })
  })
  view = mount(editor, { attachTo: document.body })
  find('[data-comment-id="a"] button', 'Reply').click()
  await expect.poll(() => document.activeElement?.matches('[data-comment-id="a"] textarea')).toBe(true)
  await userEvent.keyboard('Not be')
  // A shallowRef notices a new array, not a change inside the old one.
  threads.value = []
  await expect.poll(() => document.activeElement?.matches('textarea')).toBe(true)
  // Typing goes on without a click: the text has moved to the composer with the focus, and the
  // caret stands at its end. "Not be" and "fore May" have to join up.
  await userEvent.keyboard('fore May')
  expect(fieldsIn()).toEqual(['Not before May'])
})

test('what is pasted brings its formats, and nothing that runs', async () => {
  const panel = show({ presentation: 'word' })
  const editor = panel.find<HTMLElement>('[data-composer-input]').element
  editor.focus()
  const clipboardData = new DataTransfer()
  // Each piece would set `window.hacked` if it ran, which the last check looks for.
  const hostile =
    '<img src="x" onerror="window.hacked = 1"><script>window.hacked = 1</script><svg onload="window.hacked = 1">'
  clipboardData.setData(
    'text/html',
    `<p onclick="x()"><b>Bold</b> text${hostile}</p><iframe src="javascript:top.hacked = 1"></iframe>`,
  )
  // A paste event made by script inserts nothing by itself, so the text that appears comes from
  // the panel's own handler.
  editor.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  await expect.poll(() => editor.textContent).toBe('Bold text')
  expect(editor.querySelector('b, [style*="bold"]')?.textContent).toBe('Bold')
  expect(editor.querySelector('img, script, svg, iframe, [onclick]')).toBeNull()
  expect('hacked' in window).toBe(false)
})

test('nothing can be written where that is forbidden', () => {
  const panel = show({ readonly: true })
  expect(panel.findAll('textarea, [contenteditable], button')).toEqual([])
  // The end of a thread is marked on its last comment alone, here the answer.
  expect(panel.findAll('li').map((item) => item.attributes('data-thread-end'))).toEqual([undefined, 'true'])
})

test('people have the same colour above the field as at their comments, whatever number a file gives them', () => {
  const own = { id: 'a', text: 'Mine', authorId: '7', authorName: 'Noor Haddad' }
  const panel = show({ items: [own], currentUser: { name: 'Noor Haddad' } })
  const colors = panel.findAll('.qrn-kit-ui-comments-editor__avatar').map((one) => one.attributes('style'))
  // Comparing with the first colour twice also checks that there are exactly two avatars, one
  // above the field and one at the comment.
  expect(colors).toEqual([colors[0], colors[0]])
})

test('a mark on the page says what it stands for', () => {
  const marker = mount(UiCommentMarker, { props: { commentId: 'a', label: '2', left: 5, ariaLabel: 'Two comments' } })
  expect(marker.attributes()).toMatchObject({ 'data-done': 'false', 'data-comment-id': 'a', title: 'Two comments' })
  // An inactive mark lacks the attribute altogether, unlike `data-done`, which says "false".
  expect(marker.attributes()).not.toHaveProperty('data-active')
  expect(marker.element.style.left).toBe('5px')
})

test('a double click means the mark, also when what it opens moves the page', async () => {
  const marker = mount(UiCommentMarker, { attachTo: document.body, props: { label: '2', left: 5 } })
  const pressed: string[] = []
  // Notes the presses that reach the document from anything but the mark.
  const note = (event: Event) => event.target !== marker.element && pressed.push(event.type)
  const events = ['pointerdown', 'mousedown', 'click', 'dblclick']
  for (const type of events) document.addEventListener(type, note)
  // Moves the mark away on the first click, so the second press of the double click falls on the
  // page where the mark had been.
  marker.element.addEventListener('click', () => (marker.element.style.left = '300px'))
  await userEvent.dblClick(marker.element)
  expect(pressed).toEqual([])
  // A later click elsewhere has to arrive in full, so the mark may hold back no more than its own
  // double click.
  await userEvent.click(document.body, { position: { x: 9, y: 9 } })
  expect(pressed).toEqual(['pointerdown', 'mousedown', 'click'])
  // The document outlives the test, and so would its listeners. The mark isn't in `view` and has
  // to be unmounted here.
  for (const type of events) document.removeEventListener(type, note)
  marker.unmount()
})
