/*
 * Checks how single values are written as text, and how a set of content controls is filled from a
 * data provider. The table calls the formatter directly with the `en-US` locale. The longer test
 * puts controls 1 to 6 on six paragraphs, leads them to different outcomes in one run, and then
 * uses the same controller with a provider that rejects.
 */
import { expect, test } from 'vitest'
import type { ContentControlBinding } from '@/word/model'
import { openTexts, textsOf } from '../session.fixture'
import { applyContentControlBindings, type BindingDataProvider } from './apply-bindings'
import { formatBindingValue } from './binding-values'

test.each<[value: unknown, binding: ContentControlBinding, text: string]>([
  ['TRUE', { valueType: 'boolean', format: 'Yes|No' }, 'Yes'],
  [0, { valueType: 'boolean', format: 'Yes|No' }, 'No'],
  [1234.5, { valueType: 'number' }, '1,234.5'],
  ['0.5', { valueType: 'number', format: 'percent' }, '50%'],
  [new Date(2026, 4, 3), { valueType: 'date', format: 'long' }, 'May 3, 2026'],
  ['2026-05-03', { valueType: 'date', format: 'long' }, 'May 3, 2026'],
])('%s is written as its binding says', (value, binding, text) => {
  expect(formatBindingValue(value, binding, 'en-US')).toBe(text)
})

test('bound controls are filled in one step, and what fails is told without secrets', async () => {
  const controller = await openTexts(['name', 'price', 'secret', 'absent', 'free', 'few'])
  const bindings: readonly (ContentControlBinding | undefined)[] = [
    { key: 'name', region: 'repeating' },
    { key: 'price', valueType: 'number' },
    { key: 'secret', valueType: 'date', sensitive: true },
    { key: 'absent' },
    undefined,
    { key: 'few', condition: { operator: 'greaterThan', value: 10 } },
  ]
  controller.transact(
    bindings.map((binding, index) => ({
      type: 'contentControl.insert',
      id: String(index + 1),
      blockIds: [`p${index + 1}`],
      ...(binding && { binding }),
    })),
  )
  const provider: BindingDataProvider = {
    resolve: () => [
      { controlId: '1', value: ['Ann', 'Bo'] },
      { controlId: '2', value: 'dear' },
      { controlId: '3', value: 'hunter2' },
      { controlId: '6', value: '9' },
    ],
  }
  const { appliedControlIds, diagnostics, transaction } = await applyContentControlBindings(controller, provider)
  // Control 6 counts as applied although its condition fails: 9 is not greater than 10, so an
  // empty value is written to it.
  expect(appliedControlIds).toEqual(['1', '6'])
  // Control 5 comes first because unbound controls are reported before the loop over the bound
  // ones starts.
  expect(diagnostics.map(({ controlId, code }) => `${controlId} ${code}`)).toEqual([
    '5 missing-binding',
    '2 invalid-value',
    '3 invalid-value',
    '4 missing-value',
    '6 condition-false',
  ])
  expect(JSON.stringify(diagnostics)).not.toContain('hunter2')
  // The repeating control gives a paragraph for each array entry, so six paragraphs become seven.
  // Controls 2 to 4 keep their text, since neither a failed conversion nor a missing value under
  // the default `keep` writes anything.
  expect(textsOf(controller)).toEqual([
    'Ann',
    'Bo',
    'price',
    'secret',
    'absent',
    'free',
    'Click or tap here to enter text.',
  ])
  expect(transaction?.source).toBe('system')

  const failing: BindingDataProvider = { resolve: () => Promise.reject(new Error('offline')) }
  const failed = await applyContentControlBindings(controller, failing)
  // Index 2 is `secret`, the third bound control, so the general wording must stand there instead
  // of one that quotes "offline".
  expect([failed.transaction, failed.diagnostics[2]!.message]).toEqual([null, 'The sensitive data provider failed.'])
})
