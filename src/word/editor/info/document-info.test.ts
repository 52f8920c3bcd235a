/*
 * Checks when a change of protection needs the current password, what becomes of the stored one,
 * and how typed dates are written into properties.
 */
import { expect, test } from 'vitest'
import { createPasswordVerifier, verifyProtectionPassword } from '../review/protection-password'
import { propertyCommands, protectionFrom } from './document-info'

test('a protection changes by its password only, and keeps it while it stays the same', async () => {
  const verifier = await createPasswordVerifier('harbour')
  const documentProtection = { mode: 'comments', enforcement: true, ...verifier } as const
  const draft = { mode: 'comments', isEnforced: true, newPassword: '', currentPassword: '' } as const
  // Each case starts from the unchanged protection with both password fields empty, and names only
  // what differs.
  const change = (wanted: Partial<Record<keyof typeof draft | 'formatting', unknown>>) =>
    protectionFrom({ ...draft, ...wanted } as never, { documentProtection })

  // Formatting isn't part of what counts as a change, so no password is asked for and the verifier
  // stays.
  expect(await change({ formatting: true })).toEqual({ ...documentProtection, formatting: true })
  expect(await change({ mode: 'none' })).toBeUndefined()
  // A password that was typed is checked even though nothing else changes.
  expect(await change({ currentPassword: 'wrong' })).toBeUndefined()
  expect(await change({ newPassword: 'quay', currentPassword: 'wrong' })).toBeUndefined()
  expect(await change({ mode: 'none', currentPassword: 'harbour' })).toEqual({ mode: 'none', enforcement: false })
  const kept = await change({ isEnforced: false, currentPassword: 'harbour' })
  // Lifting the enforcement keeps the mode but drops the verifier.
  expect(kept).toEqual({ mode: 'comments', enforcement: false })
  const renewed = await change({ mode: 'readOnly', newPassword: 'quay', currentPassword: 'harbour' })
  expect(renewed!.mode).toBe('readOnly')
  // The new verifier is judged by the passwords it accepts, not by its fields.
  expect(await verifyProtectionPassword(renewed!, 'quay')).toBe(true)
  expect(await verifyProtectionPassword(renewed!, 'harbour')).toBe(false)
})

test.each([
  ['2026-03-31', '2026-03-31T10:00:00Z'],
  ['31 March 2026', '2026-03-31T10:00:00Z'],
  ['2026-03-31T08:30:00Z', '2026-03-31T08:30:00Z'],
])('the date %s goes into the file as %s, since other programs refuse anything else', (value, written) => {
  const property = { name: 'Due', value, category: 'custom', valueType: 'date' } as const
  // The array has to match in length too, so this also shows that a new property brings no delete
  // command.
  expect(propertyCommands(property, undefined)).toMatchObject([{ value: written }])
})
