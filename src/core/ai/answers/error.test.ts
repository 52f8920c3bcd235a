/*
 * Checks how a failure is built, freed of secrets and cut to a byte budget before a caller gets
 * it. An error of `AiError` or a family class becomes a payload, its diagnostics are redacted, and
 * `projectAiError` hands back either the same object or a replacement. The tests share only the
 * `SheetError` class, so their order doesn't matter.
 */
import { describe, expect, it } from 'vitest'
import { AiError, aiErrorFactoryOf, createAiErrorClass } from './error'
import { aiErrorPayload, boundAiErrorPayload, projectAiError } from './error-projection'
import { aiResponseByteLength, utf8Length } from './json-size'
import { redactAiDiagnostics } from './redaction'

const SheetError = createAiErrorClass('SheetError')

it('makes errors of a family with its own name', () => {
  // Index 0 and null details have to survive: the constructor leaves out only options that are
  // undefined.
  const error = aiErrorFactoryOf(SheetError)('InvalidArgument', 'No.', { commandIndex: 0, details: null })
  expect(error).toBeInstanceOf(SheetError)
  expect(error).toMatchObject({ name: 'SheetError', code: 'InvalidArgument', commandIndex: 0, details: null })
  expect('path' in error).toBe(false)
})

describe('redaction', () => {
  it('replaces secrets by field name only', () => {
    // Names are compared in lower case, so `apiKey` and `PASSWORD` both match, the latter with its
    // whole object. `token` isn't in the set and stays.
    expect(redactAiDiagnostics({ apiKey: 'a', PASSWORD: { x: 1 }, list: [{ credentials: 1 }], token: 'b' })).toEqual({
      apiKey: '[redacted]',
      PASSWORD: '[redacted]',
      list: [{ credentials: '[redacted]' }],
      token: 'b',
    })
  })

  it('copies shared objects and cuts cycles, depth and big integers', () => {
    const shared = { n: 1n }
    const cyclic: Record<string, unknown> = { a: shared, b: shared }
    // An object counts as an ancestor only while its own fields are copied: `shared` is done when
    // `b` is reached, the root isn't when `self` is.
    cyclic.self = cyclic
    expect(redactAiDiagnostics(cyclic)).toEqual({
      a: { n: '1' },
      b: { n: '1' },
      self: '[circular diagnostics omitted]',
    })
    let deep: unknown = 5
    // The outermost array has depth 0, so after 17 wraps the 5 lies at depth 17, one below the
    // limit of 16.
    for (let level = 0; level < 17; level++) deep = [deep]
    expect(JSON.stringify(redactAiDiagnostics(deep))).toContain('[nested diagnostics omitted]')
  })
})

describe('projection', () => {
  it.each([
    ['just text', { code: 'ActionFailed', message: 'just text', details: { commitState: 'unknown' } }],
    [
      new AiError('X', 'm', { commandIndex: 2, path: 'commands[2].range', details: { path: 'own' } }),
      { code: 'X', message: 'm', details: { path: 'own', commandIndex: 2, commitState: 'unknown' } },
    ],
  ])('tells where it failed: %s', (thrown, expected) => expect(aiErrorPayload(thrown)).toEqual(expected))

  it('cuts long texts between characters and keeps short context', () => {
    const thrown = new AiError('C'.repeat(200), '😀'.repeat(200), {
      path: 'p'.repeat(129),
      details: { hint: 'h'.repeat(128), rest: 'r'.repeat(2000) },
    })
    const { code, message, details } = boundAiErrorPayload(thrown, 100)
    // This emoji takes two UTF-16 units, so the message is 256 units long: the limit counts
    // characters.
    expect([code.length, message]).toEqual([128, '😀'.repeat(128)])
    expect(details).toEqual({ diagnosticsTruncated: true, commitState: 'unknown', hint: 'h'.repeat(128) })
  })

  it('leaves an error that fits untouched, and never its secrets', async () => {
    const plain = new SheetError('X', 'm', { details: { a: 1 } })
    // The budget equals the payload's size to the byte, so the limit is inclusive.
    const size = aiResponseByteLength(aiErrorPayload(plain))
    expect(await projectAiError(plain, { maxBytes: size })).toBe(plain)

    // The second error below has empty details of its own, so its secret can only be found through
    // the cause.
    const cause = new AiError('Y', 'n', { details: { secret: 'swordfish' } })
    for (const leaking of [
      new SheetError('X', 'm', { path: 'p', details: { password: 'swordfish' } }),
      new SheetError('X', 'm', { path: 'p', details: {}, cause }),
    ]) {
      const projected = (await projectAiError(leaking, { maxBytes: 32_768 })) as AiError
      expect(projected).toBeInstanceOf(SheetError)
      expect(projected).toMatchObject({ name: 'SheetError', code: 'X', message: 'm', path: 'p' })
      expect(projected.cause).toBeUndefined()
      expect(JSON.stringify(projected.details)).not.toContain('swordfish')
    }
  })

  it('stores diagnostics that are too large', async () => {
    const thrown = new SheetError('X', 'm', { commandIndex: 1, details: { rest: 'r'.repeat(5000), apiKey: 'k9' } })
    const stored: Blob[] = []
    const descriptor = { kind: 'handle', handle: 'resource-1' } as never
    const store = async (blob: Blob) => {
      stored.push(blob)
      return descriptor
    }
    const details = async (delivery?: Parameters<typeof projectAiError>[1]['delivery']) =>
      ((await projectAiError(thrown, { maxBytes: 2048, delivery })) as AiError).details
    expect(await details({ store, readHint: 'Read it.' })).toEqual({
      diagnosticsTruncated: true,
      commandIndex: 1,
      commitState: 'unknown',
      fullContent: descriptor,
      hint: 'Read it.',
    })
    expect(await stored[0]!.text()).toContain('rrr')
    expect(await stored[0]!.text()).not.toContain('k9')
    expect(await details()).toMatchObject({ diagnosticsDelivery: 'unavailable' })
    // The projection still resolves when the store rejects, so the caller learns of the original
    // failure.
    const failing = async () => Promise.reject(new Error('disk full'))
    expect(await details({ store: failing, readHint: '' })).toMatchObject({ diagnosticsDelivery: 'failed' })
    // This descriptor alone exceeds the 2048 bytes, so it can't go into the details either.
    const large = async () => ({ handle: 'h'.repeat(3000) }) as never
    expect(await details({ store: large, readHint: '' })).toMatchObject({ diagnosticsDelivery: 'descriptorTooLarge' })
  })
})

it('counts bytes as an encoder does', () => {
  // The encoder writes three bytes, U+FFFD, for a lone surrogate. The last text is a lone half and
  // a pair: 3 + 4 = 7 bytes.
  for (const text of ['', 'abc', 'é', '中', '😀', '\ud800', 'a\udc00b', '\ud800\ud800\udc00']) {
    expect(utf8Length(text)).toBe(new TextEncoder().encode(text).length)
  }
  expect([aiResponseByteLength(undefined), aiResponseByteLength(1n)]).toEqual([0, Infinity])
})
