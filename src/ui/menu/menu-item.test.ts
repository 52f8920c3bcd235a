/*
 * Checks the rules by which menu items are marked, found and styled, on plain objects without
 * drawing a menu. The last test covers how a menu's items are obtained, which is asynchronous.
 */
import { expect, test } from 'vitest'
import { currentItemId, findMenuItem, iconsDiffer, isCheckable, isChecked, itemPreviewStyle } from './menu-item'
import type { MenuItem } from './menu-item'
import { resolveMenuItems } from './resolve-menu-items'

const sizes = ['10', '12', '14'].map((id) => ({ id: `size-${id}`, label: id }))

// A label stands for an item only when it is unique: with a second "12" there is no current item.
// A selectedId goes before the label, so size-14 wins over "12".
test.each([
  ['the item that the trigger shows', sizes, undefined, '12', 'size-12'],
  ['none of two with the same label', [...sizes, { id: 'again', label: '12' }], undefined, '12', undefined],
  ['the given one, whatever the trigger shows', sizes, 'size-14', '12', 'size-14'],
])('current is %s', (_, items, selectedId, label, expected) =>
  expect(currentItemId(items, selectedId, label)).toBe(expected),
)

// False counts as a mark too; only a missing one leaves the decision to the current id.
test('an explicit mark wins over the current id', () => {
  expect(isChecked({ id: 'a', label: 'A', checked: false }, 'a')).toBe(false)
  expect(isChecked({ id: 'a', label: 'A' }, 'a')).toBe(true)
  expect(isChecked({ id: 'a', label: 'A' }, undefined)).toBe(false)
})

// Checkable is not the same as checked: item "a" counts as a choice although "b" is current, and
// checked: false is enough even with an empty current id.
test.each([
  ['a command', {}, '', false],
  ['one of several choices', {}, 'b', true],
  ['a choice where nothing is chosen yet', { checked: false }, '', true],
])('%s', (_, item, currentId, expected) =>
  expect(isCheckable({ id: 'a', label: 'A', ...item }, currentId)).toBe(expected),
)

// One item without the icon makes them differ, and a single item keeps its icon, having none to
// share it with.
test('icons show unless all of several items share one', () => {
  const checks: MenuItem[] = ['a', 'b', 'c'].map((id) => ({ id, label: id, icon: 'check' }))
  expect(iconsDiffer(checks)).toBe(false)
  expect(iconsDiffer([...checks, { id: 'd', label: 'd' }])).toBe(true)
  expect(iconsDiffer(checks.slice(0, 1))).toBe(true)
})

test('finds items in submenus', () => {
  const items = [{ id: 'a', label: 'A', children: [{ id: 'b', label: 'B' }] }]
  expect(findMenuItem(items, 'b')?.label).toBe('B')
  expect(findMenuItem(items, undefined)).toBeUndefined()
})

// Quotes and backslashes in the name are escaped, so A "B" \C stays one quoted family, with
// fallbacks after it.
test('a font is quoted, and an explicit style is stronger', () => {
  expect(itemPreviewStyle({ id: 'a', label: 'A', fontFamily: 'A "B" \\C' })).toEqual({
    fontFamily: '"A \\"B\\" \\\\C", Aptos, "Segoe UI", sans-serif',
  })
  expect(itemPreviewStyle({ id: 'a', label: 'A', fontFamily: 'B', previewStyle: { fontFamily: 'C' } })).toEqual({
    fontFamily: 'C',
  })
  expect(itemPreviewStyle({ id: 'a', label: 'A' })).toBeUndefined()
})

test('menu items are taken as they are, made for a context, or none', async () => {
  expect(await resolveMenuItems([1], 'x')).toEqual([1])
  expect(await resolveMenuItems(async (context: string) => [context], 'x')).toEqual(['x'])
  expect(await resolveMenuItems(undefined, 'x')).toEqual([])
})
