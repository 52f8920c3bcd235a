import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import WorkspaceTabs from './WorkspaceTabs.vue'

test('a tab is dragged to another place, and the next click on any tab counts', async () => {
  const items = [
    { id: 'home', label: 'Files', fixed: true },
    { id: 'one', label: 'One' },
    { id: 'two', label: 'Two' },
  ]
  const props = { items, activeId: 'one', unsavedLabel: 'Unsaved' }
  const wrapper = mount(WorkspaceTabs, { attachTo: document.body, props })
  const tab = (id: string) => wrapper.get(`[data-tab-id=${id}] [role=tab]`).element
  try {
    await userEvent.dragAndDrop(tab('two'), tab('one'), { targetPosition: { x: 2, y: 8 } })
    expect(wrapper.emitted('reorder')).toEqual([[{ draggedId: 'two', targetId: 'one', position: 'before' }]])
    expect(wrapper.emitted('select')).toBeUndefined()
    await userEvent.click(tab('home'))
    expect(wrapper.emitted('select')).toEqual([['home']])
  } finally {
    wrapper.unmount()
  }
})
