/*
 * Checks that an export takes fonts from the device only once permission is granted. The bytes of
 * a bundled font, listed under another name, play the installed font, and mocks replace the font
 * list and the permission query. The order of the steps counts, because the list is kept in module
 * state once it has been read.
 */
import { expect, it, vi } from 'vitest'
import { createOfficeFontResolver, createOpenFontResolver } from './open-fonts'

const request = { format: 'pdf', characters: 'Quay', purpose: 'export' } as const

it('exports what the device has of the fonts that open fonts only stand in for, once it may be read', async () => {
  const { source } = await createOpenFontResolver().resolve({ ...request, family: 'Carlito' })
  const bytes = source as Uint8Array
  const face = (family: string, font: Uint8Array) => ({
    family,
    postscriptName: family.replaceAll(' ', ''),
    style: 'Regular',
    blob: () => Promise.resolve(new Blob([font.slice()])),
  })
  // A collection without faces.
  const broken = new Uint8Array([...new TextEncoder().encode('ttcf'), 0, 1, 0, 0, 0, 0, 0, 0])
  const list = vi.fn(() => Promise.resolve([face('House Gothic', bytes), face('Verdana', broken)]))
  vi.stubGlobal('queryLocalFonts', list)
  const permission = vi.spyOn(navigator.permissions, 'query')
  const familyOf = async (family: string) =>
    (await createOfficeFontResolver().resolve({ ...request, family })).resolvedFamily

  permission.mockResolvedValue({ state: 'prompt' } as PermissionStatus)
  expect(await familyOf('House Gothic')).toBe('Noto Sans')
  expect(list).not.toHaveBeenCalled()
  permission.mockResolvedValue({ state: 'granted' } as PermissionStatus)
  expect(await familyOf('House Gothic')).toBe('House Gothic')
  // Picking a face from the empty collection fails, so another font has to answer.
  expect(await familyOf('Verdana')).not.toBe('Verdana')
  // Of three exports, the first stops at the permission and the other two share one listing.
  expect(list).toHaveBeenCalledOnce()
})
