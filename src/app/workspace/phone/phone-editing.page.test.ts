/*
 * Checks that clearing a find empties a mounted search box and that the box reports the empty text
 * as its model.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { UiSearchBox } from '@/ui/shell'
import { clearFind } from './phone-editing'

test('a search that is left marks nothing any more', () => {
  const box = mount(UiSearchBox, { props: { modelValue: 'tin' }, attachTo: document.body })
  clearFind(box.element.parentElement)
  expect(box.emitted('update:modelValue')).toEqual([['']])
  box.unmount()
})
