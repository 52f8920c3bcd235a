/*
 * Mounts the comments margin beside a made-up page in a real browser layout and measures where the
 * cards land. The state that the composable would supply is a plain object of refs, so the test
 * moves the margin by changing the anchor and the viewport's width. The steps build on each other:
 * two cards, a third for the new comment, a narrower view, then the list.
 */
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { computed, markRaw, nextTick, ref, shallowRef } from 'vue'
import type { PdfComment } from '../editing/records'
import { toPdfCommentItems } from './comment-items'
import PdfCommentsMargin from './PdfCommentsMargin.vue'
import type { PdfCommentAnchor, PdfComments } from './use-pdf-comments'

const rect = { x: 0.1, y: 0.1, width: 0.5, height: 0.03 }
/**
 * The two comments made with this share one rectangle, so their cards compete for the same height
 * unless the margin moves them apart.
 */
const comment = (id: string, facts: Partial<PdfComment>): PdfComment => {
  const usual = { type: 'Text', pageNumber: 1, rect, contents: '', author: 'Ada', subject: '', date: '' }
  return { ...usual, id, done: false, editable: true, ...facts }
}

test('a new comment has its place among those beside it, and a mark without words names its text', async () => {
  const viewport = document.createElement('div')
  viewport.style.cssText = 'position: absolute; inset: 0; width: 1200px; height: 700px'
  viewport.innerHTML =
    '<div class="qrn-kit-pdf-page-canvas" data-page-number="1" style="width: 700px; height: 900px"></div>'
  const place = document.createElement('div')
  document.body.append(viewport, place)
  const annotations = ref([
    comment('note', { contents: 'Cite it' }),
    comment('mark', { type: 'Highlight', subject: 'a phrase' }),
  ])
  const anchor = shallowRef<PdfCommentAnchor>()
  // markRaw keeps the refs inside from being unwrapped when the object is passed as a prop, as the
  // component expects refs.
  const comments = markRaw({
    open: ref(true),
    busy: ref(false),
    loading: ref(false),
    failure: ref(),
    readError: ref(''),
    activeId: ref(''),
    activeRoot: ref(),
    currentUser: ref({ name: 'Ada' }),
    mentionProvider: ref(),
    annotations,
    anchor,
    composer: shallowRef(),
    items: computed(() => toPdfCommentItems(annotations.value, 'Author', false)),
  }) as unknown as PdfComments
  const margin = mount(PdfCommentsMargin, { attachTo: place, props: { comments, readonly: false, viewport } })
  const cards = () => margin.findAll('[data-pdf-comment-thread]').map(({ element }) => element.getBoundingClientRect())
  const areApart = () => {
    const inOrder = cards().toSorted((a, b) => a.top - b.top)
    // The last card has no successor and is compared with Infinity. An empty list also counts as
    // apart.
    return inOrder.every(({ bottom }, at) => bottom <= (inOrder[at + 1]?.top ?? Infinity))
  }
  await vi.waitFor(() => expect(areApart()).toBe(true))
  expect(margin.text()).toContain('a phrase')

  // The anchor alone adds the third card; the annotations remain two.
  anchor.value = { pageNumber: 1, rect, quote: 'more' }
  await nextTick()
  // Count and spacing are checked together, so that two well-spaced cards from before can't
  // satisfy it.
  await vi.waitFor(() => expect([cards().length, areApart()]).toEqual([3, true]))

  // Where little room is missing, they reach over the page's empty edge, and its lines stay in view.
  viewport.style.width = '850px'
  // If the 700 px page starts at the left, a card at 676 covers its last 24 px.
  await vi.waitFor(() => expect(Math.round(cards()[0]!.left)).toBe(676))

  // On a tablet held upright they would push the half of each line out of view.
  const isList = () => margin.element.hasAttribute('data-narrow')
  expect(isList()).toBe(false)
  // Set before the width changes, so that a layout set off by the resize already reads portrait.
  const orientation = vi.spyOn(screen.orientation, 'type', 'get').mockReturnValue('portrait-primary')
  viewport.style.width = '800px'
  await vi.waitFor(() => expect(isList()).toBe(true))
  orientation.mockRestore()
  margin.unmount()
  viewport.remove()
  place.remove()
})
