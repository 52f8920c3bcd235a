import { expect, it, test } from 'vitest'
import { parseXmlString, serializeXmlString, XmlParser } from './dom'

const W = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main'

test.each([
  ['\ufeff <?xml version="1.0"?><a/>', true, 'a'],
  ['<?xml-stylesheet href="x"?><a/>', true, 'a'],
  ['\ufeff<?xml version="1.0"?><a/>', false, 'a'],
  ['<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n<w:p><w:r/></w:p>', false, 'w:p'],
])('%j parses', (text, trim, name) => {
  expect(parseXmlString(text, trim).documentElement.tagName).toBe(name)
})

it('declares the customary prefixes that a part forgot', () => {
  const root = parseXmlString(`<w:p xmlns:a='urn:own'><a:x r:id="1"/></w:p>`).documentElement
  expect([root.namespaceURI, root.firstElementChild!.namespaceURI]).toEqual([W, 'urn:own'])
  expect(serializeXmlString(root)).toContain(
    'xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"',
  )
  expect(() => parseXmlString('<own:p/>')).toThrow('XML parse error: ')
})

test.each(['<a>', '<a><b c=1/></a>', '<a>&nbsp;</a>', 'x<a/>', '<a/><b/>', ''])('%j fails', (text) => {
  expect(() => parseXmlString(text)).toThrow('XML parse error: ')
})

it('keeps letters that broken encodings leave, and writes no character that XML forbids', () => {
  const document = parseXmlString('<a>\ufffd</a>')
  document.documentElement.firstChild!.nodeValue += 'b\u0001\uffff'
  document.documentElement.setAttribute('c', '\u0002d')
  expect(serializeXmlString(document)).toBe('<a c="d">\ufffdb</a>')
})

it('refuses a document type, and so every entity bomb', () => {
  const bomb = '<!DOCTYPE a [<!ENTITY b "ha"><!ENTITY c "&b;&b;">]><a>&c;</a>'
  expect(() => parseXmlString(bomb)).toThrow('XML document types are not allowed')
})

it('parses any depth', () => {
  const text = '<a>'.repeat(5000) + '</a>'.repeat(5000)
  expect(parseXmlString(text).documentElement.tagName).toBe('a')
})

it('reads elements by local name', () => {
  const xml = new XmlParser()
  const root = parseXmlString('<x:a xmlns:x="urn:x">text<x:b c="1"/><b c="2"/><!-- --><d/></x:a>').documentElement
  expect(xml.elements(root).map((element) => element.tagName)).toEqual(['x:b', 'b', 'd'])
  expect([xml.elementAttr(root, 'b', 'c'), xml.elementAttr(root, 'none', 'c'), xml.attr(root, 'c')]).toEqual([
    '1',
    undefined,
    undefined,
  ])
})
