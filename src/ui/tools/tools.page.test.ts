/*
 * Checks the tool components and helpers in a browser page, since they rely on focus, visibility,
 * animation frames and the CSS highlight registry. Components are mounted with Vue Test Utils, and
 * attached to the body where a test needs real focus or clicks. What a test reads is what comes
 * out: attributes, emitted events, or the text under a highlight. Menus are looked up in the
 * document instead of in the wrapper, so the overlay root is emptied after a test.
 */
import { mount } from '@vue/test-utils'
import { defineComponent, h, nextTick, shallowRef } from 'vue'
import { afterEach, expect, test, vi } from 'vitest'
import { createHighlightPainter, findTextRanges, HIGHLIGHT_FIND_MATCH } from './highlight-painter'
import './PresenceList.vue'
import UiPageRail from './pages/UiPageRail.vue'
import UiDocumentOutline from './UiDocumentOutline.vue'
import UiPresenceAvatars from './UiPresenceAvatars.vue'
import { UiRadio, UiTextarea } from '@/ui/controls'
import UiSlideRail from './UiSlideRail.vue'
import UiSlideThumbnail from './UiSlideThumbnail.vue'
import { useFindShortcut } from './use-find-shortcut'

// The root element itself stays; a test that opened no overlay may find none.
afterEach(() => document.querySelector('.qrn-kit-ui-overlay-root')?.replaceChildren())

test('Ctrl+F finds in the reader in view, also before anything has the focus', () => {
  const focusFind = vi.fn()
  const rootElement = document.body.appendChild(document.createElement('div'))
  const reader = mount(
    defineComponent({
      setup() {
        useFindShortcut(shallowRef({ rootElement, focusFind }))
        return () => h('i')
      },
    }),
  )
  // With nothing focused, keys go to the body, which lies outside the reader's root. The event has
  // to bubble to reach the listener on the window.
  const press = () =>
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'f', ctrlKey: true, bubbles: true }))
  press()
  // Without display the root fails checkVisibility, so the second press must not count.
  rootElement.style.display = 'none'
  press()
  expect(focusFind).toHaveBeenCalledTimes(1)
  reader.unmount()
  rootElement.remove()
})

test('matches run through the nodes of a text', () => {
  const element = document.createElement('p')
  // Both words are split over text nodes, the second also around an empty element, so a search of
  // single nodes would find neither.
  element.innerHTML = 'jas<b>mine</b> and <i>jas</i><i></i>mine'
  const found = (expression: RegExp) => findTextRanges(element, expression).map(String)
  expect(found(/jasmine/g)).toEqual(['jasmine', 'jasmine'])
  // Without the g flag the search ends at the first match.
  expect(found(/jasmine/)).toEqual(['jasmine'])
  // This also matches the empty string at most positions. Such matches give no range, yet the
  // search has to move on past them to reach "and".
  expect(found(/(?:and)?/g)).toEqual(['and'])
  expect(found(/x*/)).toEqual([])
})

test('painters share a highlight, and each takes only its own away', async () => {
  const text = document.body.appendChild(document.createElement('p'))
  text.textContent = 'one two'
  const compute = vi.fn((word: RegExp) => new Map([[HIGHLIGHT_FIND_MATCH, findTextRanges(text, word)]]))
  const [one, two] = [/one/, /two/].map((word) => createHighlightPainter([HIGHLIGHT_FIND_MATCH], () => compute(word)))
  // Two calls before the next frame are computed once: with the other painter that makes two
  // computations, not three.
  one!.schedule()
  one!.schedule()
  two!.schedule()
  await new Promise(requestAnimationFrame)
  // The highlight is a set of ranges, and a range as a string is the text it covers.
  const painted = () => [...(CSS.highlights.get(HIGHLIGHT_FIND_MATCH) ?? [])].map(String)
  expect([compute.mock.calls.length, painted()]).toEqual([2, ['one', 'two']])
  one!.dispose()
  expect(painted()).toEqual(['two'])
  two!.dispose()
  // With its last range the name leaves the registry, too, so no empty highlight remains.
  expect(CSS.highlights.has(HIGHLIGHT_FIND_MATCH)).toBe(false)
  text.remove()
})

test('a rail shows content of its own instead of its regions', () => {
  const regions = (slots = {}) => mount(UiSlideRail, { slots }).findAll('[data-rail-region]').length
  expect([regions(), regions({ content: () => h('p') })]).toEqual([4, 0])
})

test('a thumbnail says what it is', () => {
  const tile = mount(UiSlideThumbnail, {
    props: { ariaLabel: 'Slide 3', slideIndex: 2, slideNumber: 3, animated: true, hiddenSlide: true },
  })
  expect(tile.attributes()).toMatchObject({
    'aria-label': 'Slide 3, Animations',
    'aria-pressed': 'false',
    'data-animated': 'true',
    'data-hidden': 'true',
    'data-slide-index': '2',
    draggable: 'false',
  })
  // No slide id was given, so the attribute is left out instead of being empty.
  expect(tile.attributes()).not.toHaveProperty('data-slide-id')
  expect(tile.findAll('[data-animation-indicator], [data-hidden-indicator]')).toHaveLength(2)
})

test('the outline forgets that a heading was collapsed once it is gone', async () => {
  // Heading 1 has level 2 and lies under heading 0; heading 2 is on the level of heading 0 and
  // stays visible when that is collapsed.
  const items = [1, 2, 1].map((level, index) => ({ id: `${index}`, level, text: `Heading ${index}` }))
  const outline = mount(UiDocumentOutline, { props: { items }, attachTo: document.body })
  const shown = () => outline.findAll('li').map((row) => row.attributes('data-outline-id'))
  await outline.find('[aria-label="Collapse Heading 0"]').trigger('click')
  expect(shown()).toEqual(['0', '2'])
  // Heading 0 goes away and comes back with the same id. If its collapsed state had outlived it,
  // heading 1 would still be hidden.
  await outline.setProps({ items: items.slice(1) })
  await outline.setProps({ items })
  expect(shown()).toEqual(['0', '1', '2'])
  await outline.find('li:last-child .qrn-kit-ui-button').trigger('click')
  expect(outline.emitted('select')).toEqual([['2']])
  outline.unmount()
})

test('the bookmarks mark the heading that one reads, not the last of its page', async () => {
  const outline = [
    { id: 'a', title: 'A', level: 1, pageNumber: 1 },
    { id: 'b', title: 'B', level: 1, pageNumber: 2, top: 0.1 },
    { id: 'c', title: 'C', level: 1, pageNumber: 2, top: 0.6 },
  ]
  // On page 2, the part from 0 to 0.5 has B at 0.1 in it, but not C at 0.6.
  const page = { activePage: 2, seen: [0, 0.5] }
  const rail = mount(UiPageRail, {
    props: { ...page, outline, closed: false, sizes: [], tab: 'bookmarks' } as never,
    attachTo: document.body,
  })
  const active = () => rail.findComponent(UiDocumentOutline).props('activeId')
  const marked = [active()]
  // These lead to C at 0.6, then to A on page 1, which has no top, then back to B.
  for (const next of [{ seen: [0.55, 1] }, { activePage: 1 }, page]) {
    await rail.setProps(next as never)
    marked.push(active())
  }
  rail.findComponent(UiDocumentOutline).vm.$emit('select', 'c')
  // C was chosen and is at 0.6, within 0.3 to 0.8, so it is marked although it isn't at the upper
  // edge.
  await rail.setProps({ seen: [0.3, 0.8] } as never)
  expect([...marked, active()]).toEqual(['b', 'c', 'a', 'b', 'c'])
  rail.unmount()
})

test('people are listed by keyboard, and choosing one goes there', async () => {
  const person = (participantId: string, displayName: string) => ({ participantId, displayName })
  const avatars = mount(UiPresenceAvatars, {
    attachTo: document.body,
    props: {
      participants: [person('me', 'Ada'), person('c', 'Chen'), person('n', 'Noor')],
      selfParticipantId: 'me',
      expandable: true,
      max: 1,
    },
  })
  // Ada is oneself and isn't counted among the others. The overflow is also 2, because one of
  // three avatars is shown.
  expect(avatars.find('button').attributes('aria-label')).toBe('2 others are here')
  expect(avatars.find('.qrn-kit-ui-presence-avatars__overflow').attributes('data-count')).toBe('2')
  await avatars.find('[title="Ada (you)"]').trigger('dblclick')
  expect(avatars.emitted('select')).toBeUndefined()
  const trigger = avatars.find('button').element
  trigger.focus()
  await avatars.find('button').trigger('keydown', { key: 'ArrowDown' })
  const items = () => [...document.querySelectorAll<HTMLElement>('[role="menuitem"]')]
  // The menu is drawn after the key press, hence the polling.
  await expect.poll(() => items().map((item) => item.textContent)).toEqual(['Chen', 'Noor'])
  items()[1]!.click()
  expect(avatars.emitted('select')).toEqual([['n']])
  await expect.poll(() => document.activeElement).toBe(trigger)
  avatars.unmount()
})

test('a radio reports only a change that is allowed', async () => {
  const radio = mount(UiRadio, { props: { label: 'A', value: 'a', modelValue: 'b' }, attachTo: document.body })
  const input = radio.find('input').element
  // The browser checks the input by itself. As the model stays "b", the component has to take that
  // back by the next tick.
  input.click()
  await nextTick()
  expect(radio.emitted('change')).toEqual([['a']])
  expect(input.checked).toBe(false)
  await radio.setProps({ modelValue: 'a' })
  // The radio is chosen already, so this click adds no second change.
  input.click()
  expect(radio.emitted('change')).toHaveLength(1)
  radio.unmount()
})

test('a text box reports each change', async () => {
  const box = mount(UiTextarea, { props: { modelValue: 'a' }, attrs: { rows: 3, placeholder: 'Note' } })
  expect(box.attributes()).toMatchObject({ rows: '3', placeholder: 'Note' })
  await box.setValue('ab')
  await box.setProps({ modelValue: 'ab' })
  // The change event reports the text once more, so there are two updates but one change.
  await box.trigger('change')
  expect(box.emitted('update:modelValue')).toEqual([['ab'], ['ab']])
  expect(box.emitted('change')).toHaveLength(1)
})
