import { expect, test } from 'vitest'
import { assertOfficePackageIntegrity, OpenXmlPackage } from '@/ooxml'
import { Warnings } from '../warnings'
import { convertRtf } from './reader'

const HEAD =
  String.raw`{\rtf1\ansi\ansicpg1252\deff0{\fonttbl{\f0 Arial;}{\f1\fcharset128 Gothic;}{\f2\fcharset2 Symbol;}}` +
  String.raw`{\colortbl;\red255\green0\blue0;}{\stylesheet{\s1\b\fs32 heading 1;}}`

function documentOf(text: string): string {
  const bytes = Uint8Array.from(`${HEAD}${text}}`, (letter) => letter.charCodeAt(0))
  const converted = convertRtf(bytes, new Warnings())
  assertOfficePackageIntegrity(converted, 'a.docx')
  const part = new OpenXmlPackage(converted).load('word/document.xml')!
  return /<w:body>(.*)<w:sectPr>/s.exec(part)![1]!.replaceAll(' xml:space="preserve"', '')
}

test('text behind a group whose beginning is lost stays, and the file says so', () => {
  const warnings = new Warnings()
  const bytes = new TextEncoder().encode(
    HEAD + String.raw`One\par}{two\par\pngblip ${'89504e47'.repeat(99)}}three\par}`,
  )
  const converted = new OpenXmlPackage(convertRtf(bytes, warnings)).load('word/document.xml')!
  expect([...converted.matchAll(/<w:t(?: [^>]*)?>([^<]*)/g)].map(([, text]) => text)).toEqual(['One', 'two', 'three'])
  expect(warnings.list()).toEqual(['Damaged parts of the file were left out'])
})

test('a file that is cut off says so', () => {
  const losses = (text: string) => {
    const warnings = new Warnings()
    convertRtf(new TextEncoder().encode(HEAD + text), warnings)
    return warnings.list()
  }
  expect([losses('One}'), losses(String.raw`One {\b two`)]).toEqual([[], [expect.stringContaining('ends early')]])
})

test.each([
  [
    'looks of letters',
    String.raw`a {\b\cf1 b}\par`,
    '<w:p><w:r><w:t>a </w:t></w:r><w:r><w:rPr><w:b/><w:color w:val="FF0000"/></w:rPr><w:t>b</w:t></w:r></w:p>',
  ],
  ['letters of other encodings', String.raw`\f1\'83\'5c\u12523 ?\f0\u-10187 ?\u-9138 ?`, 'ソル'],
  ['symbols', String.raw`{\f2 \'b7}`, '<w:sym w:font="Symbol" w:char="F0B7"/>'],
  [
    'a style says what it gives',
    String.raw`\s1\b\fs32 A\par`,
    '<w:p><w:pPr><w:pStyle w:val="s1"/></w:pPr><w:r><w:t>A</w:t></w:r></w:p>',
  ],
  ['what a style gives can be missing', String.raw`\s1\fs32 A\par`, '<w:rPr><w:b w:val="0"/></w:rPr><w:t>A</w:t>'],
  ['unknown groups', String.raw`a{\*\nobody knows}{\info x}b`, '<w:t>ab</w:t>'],
  [
    'fields',
    String.raw`{\field{\*\fldinst PAGE}{\fldrslt 3}}`,
    '<w:instrText>PAGE</w:instrText></w:r><w:r><w:fldChar w:fldCharType="separate"/></w:r><w:r><w:t>3</w:t>',
  ],
  [
    'fields of a form',
    String.raw`{\field{\*\fldinst FORMDROPDOWN {\*\formfield{\fftype2\ffres1{\*\ffname Kind}{\*\ffl Birth}{\*\ffl Death}}}}{\fldrslt}}`,
    '<w:ddList><w:result w:val="1"/><w:listEntry w:val="Birth"/><w:listEntry w:val="Death"/></w:ddList></w:ffData>',
  ],
  [
    'the left margin of a cell, written as its upper one',
    String.raw`\trowd\clpadt108\clpadft3\cellx1000\intbl a\cell\row\pard`,
    '<w:tcMar><w:left w:w="108" w:type="dxa"/></w:tcMar>',
  ],
  ['missing braces', String.raw`{\b a`, '<w:t>a</w:t>'],
])('%s', (_, text, expected) => {
  expect(documentOf(text)).toContain(expected)
})

test('tables keep their cells, also those inside cells', () => {
  const text = String.raw`\trowd\cellx1000\cellx3000\intbl a\cell\itap2 b\nestcell{\*\nesttableprops\trowd\cellx900\nestrow}\itap1 c\cell\row\pard d`
  const shape = documentOf(text)
    .replaceAll(/<w:(\w+Pr|tblGrid)>.*?<\/w:\1>/g, '')
    .replaceAll(/<\/?w:(r|t|p)>/g, '')
  expect(shape).toBe(
    '<w:tbl><w:tr><w:tc>a</w:tc><w:tc><w:tbl><w:tr><w:tc>b</w:tc></w:tr></w:tbl>c</w:tc></w:tr></w:tbl>d',
  )
})
