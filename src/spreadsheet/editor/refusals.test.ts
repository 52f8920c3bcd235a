/*
 * Provokes refusals in a real session and checks the exact Chinese sentence for each, including
 * those that take a name, a range or a position out of the kernel's message.
 */
import { expect, test } from 'vitest'
import { createEditorI18n } from '@/ui/base'
import { sessionOf } from '../session/session.fixture'
import { refusalText, refusalTexts } from './refusals'
import { reasonOf } from './workbook-binding'

const i18n = createEditorI18n({ locale: 'zh-CN', catalogs: refusalTexts })
const merged = { type: 'range.merge', sheet: 'sheet-1', range: 'A1:B2' }

test.each([
  [{ type: 'sheet.rename', sheet: 'sheet-1', name: 'Other' }, '已存在名为“Other”的工作表。请使用其他名称。'],
  [{ type: 'sheet.rename', sheet: 'sheet-1', name: '' }, '工作表名称的长度为 1 到 31 个字符。'],
  [{ type: 'cell.set', sheet: 'sheet-1', address: 'A1', cell: { formula: '(1' } }, '公式第 1 个字符处的“(”没有闭合。'],
  [{ type: 'sheet.rename', sheet: 'sheet-1', name: 'a/b' }, String.raw`工作表名称不能包含 \ / ? * : [ 或 ]。`],
  [{ type: 'table.create', sheet: 'sheet-1', range: 'A1:C3' }, '表格不能包含合并单元格。请先取消合并 A1:B2。'],
])('%j is refused in Chinese', (action, text) => {
  const session = sessionOf({ A1: 1, C3: 2 }, {}, { Other: {} })
  let failure: unknown
  try {
    // The merge goes first in the same call, so A1:B2 is merged by the time the last case lays a
    // table over A1:C3.
    session.apply({ actions: [merged, action] } as never)
  } catch (error) {
    failure = error
  }
  expect(refusalText(i18n, reasonOf(failure))).toBe(text)
})
