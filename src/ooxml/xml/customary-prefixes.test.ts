/*
 * Checks that documents come out with the usual prefix for each known namespace, whatever prefixes
 * they were written with, by comparing whole texts.
 */
import { expect, test } from 'vitest'
import { withCustomaryPrefixes } from './customary-prefixes'

const W = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'
const P = 'http://schemas.openxmlformats.org/presentationml/2006/main'
const A = 'http://schemas.openxmlformats.org/drawingml/2006/main'
const D = 'http://schemas.openxmlformats.org/drawingml/2006/spreadsheetDrawing'
const MC = 'http://schemas.openxmlformats.org/markup-compatibility/2006'
const WPS = 'http://schemas.microsoft.com/office/word/2010/wordprocessingShape'
const EP = 'http://schemas.openxmlformats.org/officeDocument/2006/extended-properties'

// The first two rows already have their customary form and must come back unchanged. In the `wsDr`
// row a default namespace gains a prefix, and the inner declaration moves up to the root. In the
// last row `lost` is dropped from `Ignorable`, as nothing declares it, while `wps` gains a
// declaration because `Requires` names it.
test.each([
  [`<w:p xmlns:w="${W}" w:a="'"/>`, `<w:p xmlns:w="${W}" w:a="'"/>`],
  [`<Properties xmlns="${EP}"><Pages/></Properties>`, `<Properties xmlns="${EP}"><Pages/></Properties>`],
  [`<n:sld xmlns:n="${P}"><n:sp id="1"/></n:sld>`, `<p:sld xmlns:p="${P}"><p:sp id="1"/></p:sld>`],
  [
    `<wsDr xmlns="${D}"><x:t xmlns:x="${A}"> a </x:t></wsDr>`,
    `<xdr:wsDr xmlns:xdr="${D}" xmlns:a="${A}"><a:t> a </a:t></xdr:wsDr>`,
  ],
  [
    `<p:sld xmlns:p='${P}'><p:sp a = 'say "x"'/></p:sld>`,
    `<p:sld xmlns:p="${P}"><p:sp a="say &quot;x&quot;"/></p:sld>`,
  ],
  // Prefixes of namespaces that nobody knows stay, and so do demands that a script forgot to rename.
  [
    `<n:p xmlns:n="${W}" xmlns:m="${MC}" xmlns:u="urn:u" m:Ignorable="u lost"><m:Choice Requires="wps"/></n:p>`,
    `<w:p xmlns:u="urn:u" mc:Ignorable="u" xmlns:w="${W}" xmlns:mc="${MC}" xmlns:wps="${WPS}"><mc:Choice Requires="wps"/></w:p>`,
  ],
])('%s', (text, expected) => {
  expect(withCustomaryPrefixes(text)).toBe(expected)
})
