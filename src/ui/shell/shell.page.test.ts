/*
 * Drives the editor shell, its parts and some shared controls in a real browser, because focus,
 * layout, hit testing and key events decide the results. A test typically mounts a component, acts
 * on it through `userEvent` or a dispatched event, and then reads what was emitted, where the
 * focus is or where boxes lie. `createFind` supplies a search controller whose query really
 * changes while its commands are spies. Mounted components are removed after each test, so that
 * none meets the boxes or the focus of another. One group runs on a fake clock and gives the real
 * one back.
 */
import { disableAutoUnmount, enableAutoUnmount, mount } from '@vue/test-utils'
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { computed, defineComponent, h, nextTick, ref, shallowRef } from 'vue'
import type { FindController } from './find-controller'
import MatchText from './MatchText.vue'
import UiDocumentOpenError from './UiDocumentOpenError.vue'
import UiEditorDock from './UiEditorDock.vue'
import UiEditorShell from './UiEditorShell.vue'
import UiOfficeTitlebar from './UiOfficeTitlebar.vue'
import UiPropertySectionHeader from './UiPropertySectionHeader.vue'
import { holdNoticesAbove } from '@/ui/base'
import { UiSelect, UiSlider, UiTextField } from '@/ui/controls'
import { UiRibbonGroup } from '@/ui/ribbon'
import { UiSelectionMenu } from '@/ui/tools'
import UiSheetTabs from './UiSheetTabs.vue'
import UiStatusBar from './UiStatusBar.vue'
import UiToast from './UiToast.vue'
import { attachStageZoomGestures } from './stage-zoom-gestures'

enableAutoUnmount(afterEach)
// Enabling automatic unmounting twice throws, so the registration is taken back once the tests are
// through.
afterAll(disableAutoUnmount)

/**
 * One match exists as soon as the query isn't empty, whatever it says. The status and the active
 * match stay fixed, since the spies change nothing; tests count their calls instead.
 */
function createFind(): FindController {
  const query = ref('')
  const items = computed(() => (query.value ? [{ id: '1', label: 'Jasmine pearls', labelRange: [0, 7] as const }] : []))
  return {
    query,
    setQuery: (text) => (query.value = text),
    replacement: ref(''),
    activeId: ref('1'),
    items,
    status: ref('1 of 1'),
    canReplace: ref(true),
    select: vi.fn(),
    submit: vi.fn(),
    clear: () => (query.value = ''),
    replaceCurrent: vi.fn(),
    replaceAll: vi.fn(),
  }
}

describe('the shell', () => {
  // Both `attachLeftDock` and the older `attachNavigation` are given for the same region. Only the
  // first may run, so `old` must not turn up in the log.
  test('fills its regions in order and empties them in reverse, the newer name winning', () => {
    const log: string[] = []
    const attach = (name: string) => (element: HTMLElement) => {
      // A region without a name would leave a space at the end, which `trim` removes.
      log.push(`+${name} ${element.dataset.workspaceRegion ?? ''}`.trim())
      return () => void log.push(`-${name}`)
    }
    const shell = mount(UiEditorShell, {
      props: {
        attachLeftDock: attach('left'),
        attachNavigation: attach('old'),
        attachStage: attach('stage'),
        attachInspector: attach('right'),
      },
    })
    // Unmounted by hand, as the cleanups have to be in the log before it is compared.
    shell.unmount()
    expect(log).toEqual(['+left left-dock', '+stage stage', '+right right-dock', '-right', '-stage', '-left'])
  })

  // The strip reaches 4 px beyond each side of its 200 px box, and the stage is positioned too, so
  // the stage could cover the part that reaches over it.
  test('the drag strip of the left dock lies above the stage', () => {
    const shell = mount(UiEditorShell, {
      attrs: { style: 'width: 1200px; height: 600px' },
      slots: {
        'left-dock':
          '<div style="position: relative; width: 200px"><i style="position: absolute; inset: 0 -4px" /></div>',
        stage: '<div style="position: relative" />',
      },
      attachTo: document.body,
    })
    const strip = shell.get('i').element
    const { right, top } = strip.getBoundingClientRect()
    // `right - 1` lies 3 px past the box, which is over the stage; hit testing there tells which
    // of the two is on top.
    expect(document.elementFromPoint(right - 1, top + 50)).toBe(strip)
  })

  test('puts the find box beside the tabs when there is no title bar, and nowhere without both', async () => {
    const shell = mount(UiEditorShell, {
      props: { find: createFind(), titlebarHidden: true },
      attrs: { style: 'width: 1200px; height: 600px' },
      attachTo: document.body,
    })
    // Without a title bar the row of ribbon tabs is the place that is left for the box.
    expect(shell.find('.qrn-kit-ui-ribbon-surface__tabs .qrn-kit-ui-search-box').exists()).toBe(true)
    await shell.vm.focusFind()
    expect(document.activeElement?.className).toContain('qrn-kit-ui-search-box__input')
    await shell.setProps({ ribbonHidden: true })
    expect(shell.find('.qrn-kit-ui-search-box').exists()).toBe(false)
    // A shortcut may still ask for the search when there is no box, so the call has to do nothing
    // instead of failing.
    expect(() => shell.vm.focusFind()).not.toThrow()
  })

  test('the find panel ends where the editor does, beside which other panels stand', async () => {
    const shell = mount(UiEditorShell, {
      props: { find: createFind(), titlebarHidden: true },
      attrs: { style: 'width: 800px; height: 600px' },
      attachTo: document.body,
    })
    await shell.vm.focusFind()
    const endOf = (element: Element) => element.getBoundingClientRect().right
    const panel = shell.get('.qrn-kit-ui-search-box__panel').element
    // Polled, so that the panel may still find its place after the focus has come.
    await expect.poll(() => endOf(panel)).toBeLessThan(endOf(shell.element))
  })

  test('finds by keyboard alone', async () => {
    const find = createFind()
    const shell = mount(UiEditorShell, {
      props: { find, titlebarHidden: true },
      attrs: { style: 'width: 1200px; height: 600px' },
      attachTo: document.body,
    })
    shell.vm.focusFind()
    // The first Enter goes forward and the one with Shift back. After the arrow has gone into the
    // list, Enter chooses the match there and must not submit a third time.
    await userEvent.keyboard('jas{Enter}{Shift>}{Enter}{/Shift}{ArrowDown}{Enter}')
    expect(find.query.value).toBe('jas')
    expect(vi.mocked(find.submit).mock.calls).toEqual([[1], [-1]])
    expect(find.select).toHaveBeenCalledWith(expect.objectContaining({ id: '1' }))
    // The mark follows `labelRange`, 0 to 7, and not the three letters that were typed.
    expect(shell.get('mark').text()).toBe('Jasmine')
    await userEvent.keyboard('{Escape}')
    expect(find.query.value).toBe('')
    shell.vm.focusFind()
    await userEvent.keyboard('tea{Tab}green')
    // Tab leads from the search straight to the replacement, so each box holds its own word.
    expect([find.query.value, find.replacement.value]).toEqual(['tea', 'green'])
    // These confirm and give up what an input method offers.
    for (const key of ['Enter', 'Escape']) {
      // Dispatched by hand to set `isComposing`. The focus is in the replacement box, where a
      // plain Enter would replace and a plain Escape would give up the search.
      const event = new KeyboardEvent('keydown', { key, isComposing: true, bubbles: true })
      document.activeElement!.dispatchEvent(event)
    }
    expect(find.replaceCurrent).not.toHaveBeenCalled()
    expect(find.query.value).toBe('tea')
  })

  // A click on the label must switch the limit and leave the caret or the selection in the text
  // box as it was.
  test('the words beside a box limit the search, and one types on', async () => {
    const isOn = ref(false)
    const find = { ...createFind(), limits: shallowRef([{ label: 'This sheet', isOn }]) }
    const shell = mount(UiEditorShell, { props: { find, titlebarHidden: true }, attachTo: document.body })
    shell.vm.focusFind()
    await userEvent.keyboard('tea{Tab}green')
    // Tried once with a caret and once with a selection. If the first click kept the focus, the
    // second round's Ctrl+A would reach something else than the text.
    for (const keys of ['{End}', '{Control>}a{/Control}']) {
      await userEvent.keyboard(keys)
      await userEvent.click(shell.get('.qrn-kit-ui-checkbox__label').element)
    }
    // Two clicks cancel each other out, on and off again; the third one below shows that they do
    // have an effect.
    expect(isOn.value).toBe(false)
    await userEvent.click(shell.get('.qrn-kit-ui-checkbox__label').element)
    expect(isOn.value).toBe(true)
    await userEvent.keyboard('mint')
    // `mint` takes the place of `green` instead of following it, so the selection made before the
    // clicks has survived them.
    expect(find.replacement.value).toBe('mint')
  })

  // Choosing a match by mouse must leave the keyboard in the search, so that Enter replaces it
  // without another click.
  test('a match from the list can be replaced at once by what was typed for it', async () => {
    const find = createFind()
    const focusDocument = vi.fn()
    const shell = mount(UiEditorShell, {
      props: { find, focusDocument, titlebarHidden: true },
      attrs: { style: 'width: 1200px; height: 600px' },
      attachTo: document.body,
    })
    shell.vm.focusFind()
    await userEvent.keyboard('jas{Tab}mint')
    await userEvent.click(shell.get('[data-find-result]').element)
    // Leaves time for a focus that moves late. Without the pause, Enter could arrive before such a
    // move and the test would pass by luck.
    await new Promise((resolve) => setTimeout(resolve, 50))
    await userEvent.keyboard('{Enter}')
    expect(find.replaceCurrent).toHaveBeenCalledOnce()
    expect(focusDocument).not.toHaveBeenCalled()
  })

  // Covers three ways into the search and two ways out of it. Going from match to match must keep
  // the focus there; only leaving gives it back to the document.
  test('one goes on from match to match by Enter and buttons, and with Escape to the text, also when it was drawn anew', async () => {
    const find = createFind()
    // Looks the element up at each call, as a host would after drawing its text anew.
    const focusDocument = vi.fn(() => document.querySelector<HTMLElement>('#text')?.focus())
    const shell = mount(UiEditorShell, {
      props: { find, focusDocument, titlebarHidden: true },
      slots: { stage: '<div id="text" tabindex="0"><b tabindex="0">Tea</b></div>' },
      attachTo: document.body,
    })
    // The focus starts on an inner element, which is removed later, so that the way back can't end
    // where it began.
    shell.get<HTMLElement>('#text b').element.focus()
    shell.vm.focusFind()
    await userEvent.keyboard('jas{Enter}')
    await new Promise((resolve) => setTimeout(resolve, 50))
    await userEvent.keyboard('{Enter}')
    for (const name of ['Next match', 'Replace']) {
      // Buttons that show only an icon are found by their `aria-label`, the others by their text.
      await userEvent.click(
        shell.findAll('button').find((button) => (button.attributes('aria-label') ?? button.text()) === name)!.element,
      )
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
    // Two presses of Enter and one click on the button for the next match make three.
    expect(find.submit).toHaveBeenCalledTimes(3)
    expect(find.replaceCurrent).toHaveBeenCalledOnce()
    expect(focusDocument).not.toHaveBeenCalled()
    // The element that had the focus before the search is gone now, and Escape has to lead to the
    // text around it.
    shell.get('#text b').element.remove()
    await userEvent.keyboard('{Escape}')
    await vi.waitFor(() => expect(document.activeElement?.id).toBe('text'))
    shell.vm.focusFind()
    // A single Escape both empties the query and leaves, as the checks below it show.
    await userEvent.keyboard('tea{Escape}')
    await vi.waitFor(() => expect(document.activeElement?.id).toBe('text'))
    expect(find.query.value).toBe('')
    shell.vm.focusFind()
    await userEvent.keyboard('tea')
    // The button that clears the search leads back to the text just as Escape does.
    await userEvent.click(shell.get('[aria-label="Clear the search"]').element)
    await vi.waitFor(() => expect(document.activeElement?.id).toBe('text'))
    // Here the search is entered by a click on its button and not through `focusFind`; the way
    // back must be known all the same.
    await userEvent.click(shell.get('.qrn-kit-ui-search-box__compact-trigger').element)
    await userEvent.keyboard('tea{Escape}')
    await vi.waitFor(() => expect(document.activeElement?.id).toBe('text'))
  })

  test('whoever searches from a list comes back to the item that it is at now', async () => {
    // `item(1)` has tabindex 0 and can be reached by Tab, while `item(0)` has -1, as in a list
    // where one item at a time takes the Tab key.
    const item = (index: number) => `<a href="#" tabindex="${index - 1}">Slide ${index}</a>`
    const shell = mount(UiEditorShell, {
      props: { find: createFind(), focusDocument: vi.fn(), titlebarHidden: true },
      slots: { stage: `<div data-own-keys>${item(1)}${item(0)}</div>` },
      attachTo: document.body,
    })
    const [before, now] = shell.findAll('[data-own-keys] a').map(({ element }) => element as HTMLElement)
    before!.focus()
    shell.vm.focusFind()
    await userEvent.keyboard('jas')
    // The list moves on to its other item during the search. Going back to the remembered element
    // would now lead to one that is no longer current.
    before!.tabIndex = -1
    now!.tabIndex = 0
    await userEvent.keyboard('{Escape}')
    await expect.poll(() => document.activeElement).toBe(now)
  })

  // A browser sends `pointerdown` before it takes the focus from a field, and `change` comes with
  // the loss of focus. Left to itself the shape would be selected first, and the typed width could
  // end up at the wrong object.
  test('what was typed into a field is done before a press in the document selects something else', async () => {
    const log: string[] = []
    mount(UiEditorShell, {
      attachTo: document.body,
      props: { titlebarHidden: true },
      slots: {
        'ribbon-commands': () => h('input', { id: 'width', onChange: () => log.push('changed') }),
        // The paragraph can't take the focus itself; it only notes when the press arrives.
        stage: () => h('p', { id: 'shape', onPointerdown: () => log.push('selected') }, 'Shape'),
      },
    })
    await userEvent.click(document.querySelector('#width')!)
    await userEvent.keyboard('12')
    await userEvent.click(document.querySelector('#shape')!)
    expect(log).toEqual(['changed', 'selected'])
  })

  // At a width of 60 px the group with its button of 400 px can't be shown in full, so it folds
  // behind a button of its own.
  test('after a press in a folded group one types on in the document, and the group closes', async () => {
    mount(UiEditorShell, {
      attachTo: document.body,
      attrs: { style: 'width: 60px; height: 600px' },
      props: { focusDocument: () => document.querySelector<HTMLElement>('#text')!.focus() },
      slots: {
        'ribbon-commands': () =>
          h(UiRibbonGroup, { label: 'Shape' }, () => h('button', { id: 'fill', style: 'width: 400px' }, 'Fill')),
        stage: () => h('textarea', { id: 'text' }),
      },
    })
    // The text has the focus before the ribbon is touched, as it would while somebody is writing.
    document.querySelector<HTMLElement>('#text')!.focus()
    // Folding follows from measured widths, so its button appears some time after mounting, and
    // `#fill` only once the group has been opened.
    await userEvent.click(await vi.waitUntil(() => document.querySelector('[data-folding] button')))
    await userEvent.click(await vi.waitUntil(() => document.querySelector('#fill')))
    // The arrow key comes first because a focus left in the ribbon could use it to move among the
    // buttons; here it has to go to the text with the letters.
    await userEvent.keyboard('{ArrowRight}Tea')
    await expect.poll(() => document.querySelector<HTMLTextAreaElement>('#text')!.value).toBe('Tea')
    await vi.waitFor(() => expect(document.querySelector('#fill')).toBeNull())
  })

  test('lays its docks over the stage when it is narrow', async () => {
    const shell = mount(UiEditorShell, {
      attrs: { style: 'width: 1200px; height: 600px' },
      slots: { 'right-dock': '<div style="width: 300px"></div>', stage: '<div></div>' },
      attachTo: document.body,
    })
    const stageWidth = () => shell.get('[data-workspace-region="stage"]').element.getBoundingClientRect().width
    // Side by side, the stage gets 1200 - 300 = 900.
    expect(stageWidth()).toBe(900)
    ;(shell.element as HTMLElement).style.width = '600px'
    // Measured at once, without waiting. Reading the box forces a layout, but a resize observer
    // wouldn't have run yet, so the style sheet alone has to make the switch.
    expect(stageWidth()).toBe(600)
  })
})

// The line begins with an Arabic word and so runs from right to left. An excerpt around its end
// may begin with a Latin word, and must not take its direction from that.
test('an excerpt runs like its line, whichever word it begins with', () => {
  const text = 'اكتبوا إلى Amal Haddad of the Leeds Pottery Yard والشاي'
  // The match is the last word of the line, which stands at the left when the text runs from right
  // to left.
  const at = text.indexOf('والشاي')
  const excerpt = mount(MatchText, { props: { text, range: [at, text.length] }, attachTo: document.body })
  const { left, right } = excerpt.element.getBoundingClientRect()
  const match = excerpt.get('mark').element.getBoundingClientRect()
  // Less room to the left of the match than to its right means that it stands at the left end.
  expect(match.left - left).toBeLessThan(right - match.right)
})

test('a status without text keeps its place, and the default tone writes nothing', () => {
  const bar = mount(UiStatusBar, {
    props: {
      items: [
        { id: 'a', label: '' },
        { id: 'b', label: 'Saved', tone: 'default' },
      ],
    },
  })
  const [empty, saved] = bar.findAll('[data-status-id]')
  // A `hidden` attribute that is present reads as an empty string, one that is missing as
  // `undefined`.
  expect([empty!.attributes('hidden'), saved!.attributes('data-tone')]).toEqual(['', undefined])
})

// A count that changes with each key would interrupt a screen reader's user all the time. An entry
// is announced if it asks for it with `isSpoken`, or if its tone is `danger`, as for the locked
// cell.
test('the status bar says aloud what matters, and keeps quiet about what changes with every key', () => {
  const items = [
    { id: 'words', label: '12 words' },
    { id: 'page', label: 'Page 1 of 2', isSpoken: true },
    { id: 'state', label: 'This cell is locked.', tone: 'danger' },
  ] as const
  const bar = mount(UiStatusBar, { props: { items } })
  expect(bar.findAll('[data-status-id]:not([aria-live="off"])').map((item) => item.text())).toEqual([
    'Page 1 of 2',
    'This cell is locked.',
  ])
})

test('a field tells each edit, and once when it is done', async () => {
  const field = mount(UiTextField, { props: { label: 'Width' }, attachTo: document.body })
  field.get('input').element.focus()
  await userEvent.keyboard('12{Enter}')
  // One update for each typed character, but a single `change`: Enter also takes the focus away,
  // and that loss must not report the value a second time.
  expect(field.emitted('update:modelValue')).toEqual([['1'], ['12']])
  expect(field.emitted('change')).toEqual([['12']])
  expect(document.activeElement).toBe(document.body)
})

test('a dock is resized by keyboard within its limits', async () => {
  const dock = mount(UiEditorDock, {
    props: { side: 'right', resizable: true, minWidth: 280, maxWidth: 320, width: 300 },
    attachTo: document.body,
  })
  dock.get<HTMLElement>('[role="separator"]').element.focus()
  await userEvent.keyboard('{ArrowLeft}{ArrowRight}{Shift>}{ArrowLeft}{/Shift}{Home}{End}')
  // The width stays at 300 because nobody applies the updates, so each key starts from there: 310
  // and 290 by arrows, 320 with Shift, then the least and the greatest. In a dock at the right,
  // the left arrow widens.
  expect(dock.emitted('update:width')).toEqual([[310], [290], [320], [280], [320]])
})

// Both tabs show the same tall content in the same element, so the browser has no reason of its
// own to scroll. The 0 and the 900 have to come from the dock.
test('each tab of a dock begins at its top, and is found again where it was left', async () => {
  const dock = mount(UiEditorDock, {
    props: { tabs: ['outline', 'bookmarks'].map((id) => ({ id, label: id })), activeTab: 'outline' },
    slots: { default: () => h('p', { style: 'height: 5000px' }) },
    attrs: { style: 'height: 300px' },
    attachTo: document.body,
  })
  const body = dock.get('[role="tabpanel"]').element
  body.scrollTop = 900
  await dock.setProps({ activeTab: 'bookmarks' })
  // Polled, as the position may be set only after the new tab has been rendered.
  await expect.poll(() => body.scrollTop).toBe(0)
  await dock.setProps({ activeTab: 'outline' })
  await expect.poll(() => body.scrollTop).toBe(900)
})

test('sheets are chosen and renamed by keyboard and moved by mouse, and those that are fixed keep their names', async () => {
  const labels = { label: 'Sheets', addLabel: 'Add', nameLabel: 'Name', backLabel: 'Back', onLabel: 'On' }
  const items = [
    { id: 'a', name: 'Tea' },
    { id: 'b', name: 'Rice' },
    { id: 'c', name: 'Chart', isFixed: true },
  ]
  const tabs = mount(UiSheetTabs, {
    attachTo: document.body,
    props: {
      ...labels,
      items,
      current: 'a',
      editable: true,
      // The chosen sheet is handed back as a prop, as a parent would do it. Renames are not, so
      // `b` goes on being called Rice.
      onSelect: (current: string) => tabs.setProps({ current }),
    },
  })
  const focused = () => document.activeElement?.textContent?.trim()
  tabs.get<HTMLElement>('[role="tab"]').element.focus()
  await userEvent.keyboard('{ArrowRight}')
  await expect.poll(focused).toBe('Rice')
  await userEvent.keyboard('{F2}Corn{Enter}')
  // The focus is back on the tab, which still shows its old name because `items` hasn't changed.
  await expect.poll(focused).toBe('Rice')
  // Escape gives up the name `Oats`, End goes to the fixed sheet, and F2 does nothing there. Only
  // `Corn` may have been reported.
  await userEvent.keyboard('{F2}Oats{Escape}{End}{F2}')
  expect(tabs.emitted('rename')).toEqual([['b', 'Corn']])
  expect([tabs.emitted('select')?.at(-1), tabs.find('input').exists()]).toEqual([['c', false], false])
  // Behind the last one is the end.
  await userEvent.dragAndDrop(tabs.get('[role="tab"]').element, tabs.get('[aria-label="Add"]').element)
  // `a` was dropped past the last sheet, yet the event names `b` beside it and not the fixed `c`.
  expect(tabs.emitted('move')).toEqual([['a', 'b']])

  // Somebody else moves the sheet whose name is being typed.
  await userEvent.dblClick(tabs.get('[data-sheet="a"]').element)
  await userEvent.keyboard('Oa')
  // The order is turned round in the middle of a word. The field has to keep its focus, its text
  // and the id it belongs to, or `ts` would be lost or rename another sheet.
  await tabs.setProps({ items: items.toReversed() })
  await userEvent.keyboard('ts{Enter}')
  expect(tabs.emitted('rename')?.at(-1)).toEqual(['a', 'Oats'])
})

test('a section toggles once for each key', async () => {
  const header = mount(UiPropertySectionHeader, { props: { label: 'Fill' }, attachTo: document.body })
  ;(header.element as HTMLElement).focus()
  await userEvent.keyboard(' {Enter}')
  // One toggle for the space and one for Enter. A key that was handled and also caused a click
  // would count twice.
  expect(header.emitted('toggle')).toHaveLength(2)
})

// From 195 a step of 10 would lead to 205, so the button has to stop at 200.
test('a slider steps onto its limit', async () => {
  const slider = mount(UiSlider, {
    props: { modelValue: 195, min: 10, max: 200, step: 10, label: 'Zoom', showStepButtons: true },
  })
  const [minus, plus] = slider.findAll('button')
  expect([minus!.attributes('aria-label'), plus!.attributes('aria-label')]).toEqual(['Decrease Zoom', 'Increase Zoom'])
  await plus!.trigger('click')
  expect(slider.emitted()).toMatchObject({ 'update:modelValue': [[200]], input: [[200]] })
  // The component doesn't keep the new value itself, so it is set here before the button is
  // expected to be disabled.
  await slider.setProps({ modelValue: 200 })
  expect(plus!.attributes('disabled')).toBe('')
})

test('a select shows its placeholder for a value that no option has', () => {
  const options = [{ value: 'a', label: 'A' }]
  // No option has the value `b`; the text is the placeholder used when none is given.
  expect(mount(UiSelect, { props: { options, modelValue: 'b' } }).text()).toBe('Select')
  expect(mount(UiSelect, { props: { options, modelValue: 'a' } }).text()).toBe('A')
})

// The same movement has to work for zoom given as a factor and as a percentage: 10 down turns 1
// into 0.9 and 100 into 90. A whole notch of 120 up gives 135, far less than twelve times as much.
test.each([
  ['a factor', 1, 4, 10, 0.9],
  ['a percentage', 100, 200, 10, 90],
  ["a percentage by one notch of a mouse's wheel", 100, 200, -120, 135],
])('ctrl+wheel over the stage changes %s', (_, start, max, deltaY, expected) => {
  const stage = document.createElement('div')
  stage.dataset.workspaceRegion = 'stage'
  const setZoom = vi.fn()
  let disabled = false
  const detach = attachStageZoomGestures(stage, {
    // The least zoom is 0.1 in each row, so only the current and the greatest value differ between
    // the two units.
    getZoom: () => start,
    getMin: () => 0.1,
    getMax: () => max,
    isDisabled: () => disabled,
    setZoom,
  })
  const wheel = () => {
    // Without `cancelable`, `preventDefault` would have no effect and `defaultPrevented` would
    // stay false even if the gesture was taken.
    const event = new WheelEvent('wheel', { deltaY, ctrlKey: true, cancelable: true, bubbles: true })
    stage.dispatchEvent(event)
    return event.defaultPrevented
  }
  expect(wheel()).toBe(true)
  // Numbers are compared exactly here, so a remainder such as 0.9000000001 would fail.
  expect(setZoom.mock.calls).toEqual([[expected]])
  disabled = true
  // `disabled` changes after attaching, so it has to be asked at each event. The wheel is then
  // left to the browser.
  expect(wheel()).toBe(false)
  disabled = false
  detach()
  expect(wheel()).toBe(false)
})

test('a selection menu asks for a text before it answers', async () => {
  const composer = { quote: 'Tea', placeholder: 'Write', cancelLabel: 'Cancel', submitLabel: 'Send' }
  const items = [{ id: 'comment', label: 'Comment', composer }]
  const menu = mount(UiSelectionMenu, {
    props: { items, anchor: () => new DOMRect(100, 100, 50, 20) },
    attachTo: document.body,
  })
  const panel = () => document.querySelector<HTMLElement>('.qrn-kit-ui-selection-menu')!
  // The panel is in the page before it may be seen, so waiting for its existence alone would be
  // too early for a click.
  await vi.waitFor(() => expect(panel()?.style.visibility).toBe('visible'))
  await userEvent.click(panel().querySelector('button')!)
  await vi.waitFor(() => expect(document.activeElement?.tagName).toBe('TEXTAREA'))
  // With a text field in it the panel is announced as a dialog.
  expect(panel().getAttribute('role')).toBe('dialog')
  // Spaces alone are no answer. They are typed before `fine` as well, yet what is sent at the end
  // has none of them.
  await userEvent.keyboard('  {Enter}')
  expect(menu.emitted('select')).toBeUndefined()
  await userEvent.keyboard('fine{Enter}')
  expect(menu.emitted('select')).toEqual([[items[0], 'fine']])
})

test('notices that are shown at the same moment stand above one another', async () => {
  // A duration of 0 keeps a notice until it is removed, so no timer can disturb the measuring.
  const [first, second] = ['A comment wasn’t sent', 'There is no room left'].map((message) =>
    mount(UiToast, { props: { message, durationMs: 0 }, attachTo: document.body }),
  )
  const places = () => [...document.querySelectorAll('.qrn-kit-ui-toast')].map((one) => one.getBoundingClientRect())
  await vi.waitFor(() => expect(places()[1]!.bottom).toBeLessThan(places()[0]!.top))
  // Kept from before the first notice goes, because the second one has to move down to exactly
  // this place.
  const { bottom } = places()[0]!
  first!.unmount()
  await vi.waitFor(() => expect(places()[0]!.bottom).toBeCloseTo(bottom, 0))
  second!.unmount()
})

// The tools end 16 px above the window's lower edge. Notices have to stay above them there, but
// not once they have moved to the top.
test('notices stand above tools at the lower edge, wherever these are put', async () => {
  const top = ref(window.innerHeight - 80)
  const Tools = defineComponent(() => {
    const tools = ref<HTMLElement>()
    holdNoticesAbove(tools, () => top.value)
    return () => h('div', { ref: tools, style: { position: 'fixed', height: '64px', top: `${top.value}px` } })
  })
  mount(Tools, { attachTo: document.body })
  mount(UiToast, { props: { message: 'No layer is shown' }, attachTo: document.body })
  const bottom = () => document.querySelector('.qrn-kit-ui-toast')!.getBoundingClientRect().bottom
  await vi.waitFor(() => expect(bottom()).toBeLessThan(top.value))
  top.value = 100
  // With the tools at 100 px the lower edge is free, and the notice returns to where they were.
  await vi.waitFor(() => expect(bottom()).toBeGreaterThan(window.innerHeight - 80))
})

test('a notice that fades has given the keyboard back', async () => {
  // Transitions are replaced by stubs in tests unless this is turned off, and then the notice
  // wouldn't stay in the page while it fades.
  mount(UiToast, { props: { message: 'Saved' }, attachTo: document.body, global: { stubs: { transition: false } } })
  await nextTick()
  const button = document.querySelector<HTMLElement>('.qrn-kit-ui-toast__dismiss')!
  button.focus()
  button.click()
  await nextTick()
  // The button still exists but no longer has the focus. Otherwise keys would go to a notice that
  // is vanishing.
  expect([button.isConnected, document.activeElement]).toEqual([true, document.body])
})

describe('with a clock', () => {
  beforeEach(() => void vi.useFakeTimers())
  // Polling in other tests needs the real clock, so it is restored each time.
  afterEach(() => void vi.useRealTimers())

  test('a toast goes after its time, stays gone for the same message, and comes back for another', async () => {
    const toast = mount(UiToast, {
      props: { message: 'Saved', durationMs: 1000 },
      global: { stubs: { transition: true } },
    })
    const text = () => document.querySelector<HTMLElement>('.qrn-kit-ui-toast__message')?.textContent ?? ''
    vi.advanceTimersByTime(900)
    // A new message starts the time again: 900 ms later, 1800 in all, it is still there, and it
    // goes 100 ms after that.
    await toast.setProps({ message: 'Exported' })
    vi.advanceTimersByTime(900)
    await nextTick()
    expect(text()).toBe('Exported')
    vi.advanceTimersByTime(100)
    await nextTick()
    expect([text(), toast.emitted('dismiss')?.length]).toEqual(['', 1])
    await toast.setProps({ message: 'Exported', durationMs: 0 })
    // Setting the message that was dismissed doesn't bring it back, even with another duration.
    expect(text()).toBe('')
    await toast.setProps({ message: 'Failed', tone: 'danger' })
    // The duration is still 0 from the step before, so the notice stays after a whole minute.
    vi.advanceTimersByTime(60_000)
    await nextTick()
    expect(document.querySelector('[role="alert"]')?.textContent).toContain('Failed')
  })

  test('five quick presses on the mark tell the version, slower ones do not', async () => {
    const bar = mount(UiOfficeTitlebar, { props: { appMark: 'JMP', title: 'Plan' } })
    const mark = bar.get('.qrn-kit-ui-office-titlebar__app-mark')
    expect([mark.classes().length, mark.find('svg').exists()]).toEqual([2, true])
    const isOpen = () => bar.findComponent({ name: 'UiDialog' }).props('modelValue')
    const press = async (pause: number) => {
      await mark.trigger('click')
      vi.advanceTimersByTime(pause)
    }
    // The pause of 1300 before the fifth press is too long, so five presses alone aren't enough.
    for (const pause of [1000, 1000, 1000, 1300, 0]) await press(pause)
    expect(isOpen()).toBe(false)
    // Four are enough now, as the last press of the row above counts as the first of five.
    for (const pause of [1000, 1000, 1000, 0]) await press(pause)
    expect(isOpen()).toBe(true)
  })
})

test('a failed opening can be tried again and keeps its details to itself', async () => {
  const error = mount(UiDocumentOpenError, { props: { retryable: true, details: 'code 7' } })
  await error.get('button').trigger('click')
  // The details are there but folded, as the missing `open` attribute shows.
  expect([error.emitted('retry')?.length, error.get('details').attributes('open')]).toEqual([1, undefined])
})
