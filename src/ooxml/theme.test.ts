/*
 * Checks what parseTheme takes out of a theme element: one test feeds it a theme with colours,
 * fonts, fill styles, a shape default and a family, the other an empty one.
 */
import { expect, it } from 'vitest'
import { firstSupplementalTypeface, parseTheme } from './theme'
import { parseXmlString, XmlParser } from './xml/dom'

const parse = (content: string) =>
  parseTheme(parseXmlString(`<a:theme>${content}</a:theme>`).documentElement, new XmlParser())

it('reads colours, fonts, styles, defaults and the family', () => {
  // The fonts hold the awkward cases on purpose: an empty East Asian typeface, two entries for
  // Jpan and an empty one for Hang.
  const theme = parse(`<a:themeElements>
    <a:clrScheme name="Office"><a:dk1><a:sysClr val="windowText" lastClr="000000"/></a:dk1><a:accent1><a:srgbClr val="4472C4"/></a:accent1></a:clrScheme>
    <a:fontScheme name="Office">
      <a:majorFont><a:latin typeface="Calibri Light"/><a:ea typeface=""/><a:font script="Jpan" typeface="old"/><a:font script="Jpan" typeface="游ゴシック"/><a:font script="Hang" typeface=""/></a:majorFont>
      <a:minorFont><a:latin typeface="Calibri"/></a:minorFont>
    </a:fontScheme>
    <a:fmtScheme name="Office"><a:fillStyleLst><a:solidFill/><a:gradFill/></a:fillStyleLst></a:fmtScheme>
  </a:themeElements><a:objectDefaults><a:spDef/></a:objectDefaults>
  <a:extLst><a:ext uri="x"><t:themeFamily xmlns:t="urn:t" name="Office Theme" id="{1}" vid="{2}"/></a:ext></a:extLst>`)
  // The system colour yields its lastClr digits, not the name in val.
  expect(theme.colorScheme).toEqual({ name: 'Office', colors: { dk1: '000000', accent1: '4472C4' } })
  // The later Jpan entry wins and the empty Hang entry is dropped, while the empty eaTypeface
  // stays as an empty text.
  expect(theme.fontScheme).toEqual({
    name: 'Office',
    majorFont: { latinTypeface: 'Calibri Light', eaTypeface: '', supplementalFonts: { Jpan: '游ゴシック' } },
    minorFont: { latinTypeface: 'Calibri' },
  })
  expect(theme.formatScheme!.fillStyles.map((style) => style.localName)).toEqual(['solidFill', 'gradFill'])
  expect(theme.objectDefaults!.shape!.localName).toBe('spDef')
  expect(theme.themeFamily).toEqual({ name: 'Office Theme', id: '{1}', vid: '{2}' })
  // Hang is asked for first but has no entry, so the next script in the list decides.
  expect(firstSupplementalTypeface(theme.fontScheme!.majorFont!, ['Hang', 'Jpan'])).toBe('游ゴシック')
})

it('leaves out what a theme lacks', () => {
  // toEqual ignores keys whose value is undefined, so this pins down just that objectDefaults is
  // there even when nothing was declared.
  expect(parse('')).toEqual({ objectDefaults: {} })
})
