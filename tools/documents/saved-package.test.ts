/*
 * Zips one small part before and after a change, and checks which faults the strict XML check
 * reports and which it lets pass.
 */
import { expect, test } from 'vitest'
import { createZipEntry, writeZip } from '@/ooxml'
import { assertStrictXml } from './saved-package'

const fileOf = (part: string) => writeZip([createZipEntry('a.xml', new TextEncoder().encode(part))])

// An undefined fault means that nothing may be thrown: in the fourth row the bytes change, but the
// same unbound prefix was there before.
test.each([
  ['a prefix that nothing declares', '<a/>', '<a><w:b/></a>', 'a.xml: unbound namespace prefix'],
  ['a forbidden character', '<a/>', '<a b="\u0001"/>', 'a.xml: The XML holds a control character'],
  ['a reference to one', '<a/>', '<a>&#xFFFF;</a>', 'a.xml: malformed character entity'],
  ['a fault that was there before', '<a><w:b/></a>', '<a><w:b/>more</a>', undefined],
  ['sound markup', '<a/>', '<a xmlns:w="urn:w"><w:b/>\u4e00</a>', undefined],
])('%s in a saved part', (_, before, after, fault) => {
  const read = () => assertStrictXml(fileOf(before), fileOf(after))
  if (fault) expect(read).toThrow(fault)
  else expect(read).not.toThrow()
})
