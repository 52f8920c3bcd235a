/*
 * Writes tabs as short strings, passes them to `fitRibbonTabs` and compares the ids that stay in
 * the order the set took them.
 */
import { expect, test } from 'vitest'
import { fitRibbonTabs } from './fit-ribbon-tabs'
import type { MeasuredTab } from './fit-ribbon-tabs'

/** `a:80` is an ordinary tab, `a*:80` a contextual one, `a*!:80` a contextual one that is disabled. */
const tabs = (text: string): MeasuredTab[] =>
  text.split(' ').map((part) => {
    const [name = '', width] = part.split(':')
    return {
      id: name[0]!,
      width: Number(width),
      context: name.includes('*') ? 'picture' : undefined,
      disabled: name.includes('!'),
    }
  })

// The first row needs 80 + 60 + 100 and two gaps of 6, just 252, so no menu is reckoned. In the
// second, 250 - 40 leaves 210: c costs 106 and a 86, and the remaining 18 are too few for b or d.
test.each([
  ['everything in exactly the room there is', 'a:80 b:60 c:100', 'a', 252, 'a b c'],
  ['the active tab first, then what fits', 'a:80 b:60 c:100 d:50', 'c', 250, 'c a'],
  ['a narrow tab after one too wide', 'a:80 b:90 c:30', 'a', 170, 'a c'],
  ['only an active tab that is too wide', 'a:80 b:500 c:10', 'b', 200, 'b'],
  ['a contextual tab rather than an earlier ordinary one', 'a:80 b:80 c*:80', 'a', 220, 'a c'],
  ['no disabled contextual tab instead of an ordinary one', 'a:80 b:80 c*!:80', 'a', 220, 'a b'],
])('keeps %s', (_, measured, active, available, staying) =>
  expect([...fitRibbonTabs(tabs(measured), active, available, 40, 6)]).toEqual(staying.split(' ')),
)
