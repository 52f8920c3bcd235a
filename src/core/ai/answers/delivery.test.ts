/*
 * Checks which form an answer takes on its way to an AI caller: whole, stored beside a summary, or
 * failed. Budgets sit right at the limits, and each way of failing runs once for a read and once
 * for a committed write. Summaries and the removal of binary content are tested directly, without
 * delivery.
 */
import { describe, expect, it } from 'vitest'
import { sanitizeAiBinaryResponse } from './binary-content'
import { assertAiDeliveryBudget, deliverAiResponse, summarizeAiResponse } from './delivery'
import { aiResponseByteLength } from './json-size'

// One below the minimum, a fraction, a numeric string and a missing budget: none is rounded or
// converted.
it.each([2047, 2048.5, '4096', undefined])('refuses a budget of %j', (budget) => {
  expect(() => assertAiDeliveryBudget(budget)).toThrow('maxResponseBytes must be an integer of at least 2048 bytes')
})

describe('delivery', () => {
  const summary = { success: true, revision: 4 }
  // Each `ü` is one character but two bytes in UTF-8: the JSON has 2039 characters, yet 4039
  // bytes. Counted in characters, it would fit the budget of 2048 used below.
  const response = { ...summary, text: 'ü'.repeat(2000) }
  const fits = aiResponseByteLength(response)
  const store = async (blob: Blob) => ({ kind: 'handle', handle: 'r', bytes: blob.size }) as never
  const failing = async () => Promise.reject(new Error('disk full'))

  it('answers in full while the answer fits', async () => {
    expect(await deliverAiResponse(response, { maxBytes: fits, summary })).toBe(response)
    const record = await deliverAiResponse(response, { maxBytes: fits - 1, summary, store, readHint: 'Ask me.' })
    expect(record).toMatchObject({ ...summary, delivery: 'resource', complete: true, fullContent: { bytes: fits } })
    expect(record).toHaveProperty('notice', expect.stringContaining('Ask me.'))
  })

  // `JSON.stringify` throws on this one, so its delivery fails although the store works.
  const circular: Record<string, unknown> = { success: true }
  circular.self = circular
  it.each([
    ['ResourceDeliveryUnavailable', response, {}],
    ['ResourceDeliveryFailed', response, { store: failing }],
    ['ResourceDeliveryFailed', circular, { store }],
    ['ResourceDescriptorTooLarge', response, { store: async () => ({ handle: 'h'.repeat(3000) }) as never }],
  ])('never hides a write behind %s', async (code, answer, options) => {
    const deliver = (committed: boolean) =>
      deliverAiResponse(answer, { maxBytes: 2048, summary, committed, ...options })
    await expect(deliver(false)).rejects.toMatchObject({ code })
    const receipt = { ...summary, delivery: 'failed', complete: false, deliveryError: { code, retryWrite: false } }
    expect(await deliver(true)).toMatchObject(receipt)
  })

  it('sums up what is too long for a summary', () => {
    const ids = Array.from({ length: 40 }, (_, index) => `element-${index}`)
    // The status is one character over the limit of 128 and is left out, not cut. The forty ids
    // take more than 128 bytes, so only their number stays.
    const answer = {
      success: true,
      status: 's'.repeat(129),
      createdIds: ids,
      deletedIds: ['a'],
      persistence: {},
      result: { ok: true, text: '' },
    }
    expect(summarizeAiResponse(answer)).toEqual({
      success: true,
      persistence: { persisted: false },
      createdIdsCount: 40,
      deletedIdsCount: 1,
      deletedIds: ['a'],
      result: { ok: true },
    })
  })
})

// `data: none` stays because no `;base64,` follows, while the SVG is found despite its leading
// space and capitals. The outer count of 3 covers `imageBase64`, `dataUrl` and `picture`.
it('keeps binary content from callers', () => {
  const cyclic: Record<string, unknown> = { note: 'data: none' }
  cyclic.self = cyclic
  const answer = {
    imageBase64: 'x',
    dataUrl: 'y',
    list: [new Blob(['abc']), new Uint8Array(5), ' <SVG viewBox=""/>'],
    picture: 'data:image/png;base64,AA',
    inner: { blob: 1, name: 'n' },
    cyclic,
  }
  expect(sanitizeAiBinaryResponse(answer)).toEqual({
    list: [{ withheldBinary: true, bytes: 3 }, { withheldBinary: true, bytes: 5 }, { withheldBinary: true }],
    inner: { name: 'n', withheldBinary: true, withheldBinaryCount: 1 },
    cyclic: { note: 'data: none', self: { withheldCircularReference: true } },
    withheldBinary: true,
    withheldBinaryCount: 3,
  })
})
