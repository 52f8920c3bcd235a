/*
 * Pins down which texts parseXmlString accepts, with and without trimming, and which it refuses
 * before or during parsing.
 */
import { expect, it, test } from 'vitest'
import { parseXmlString } from './dom'

test.each([
  ['\ufeff <?xml version="1.0"?><a/>', true, 'a'],
  ['<?xml-stylesheet href="x"?><a/>', true, 'a'],
  ['\ufeff<?xml version="1.0"?><a/>', false, 'a'],
  ['<a>\ufffd</a>', false, 'a'],
])('%j parses', (text, trim, name) => {
  expect(parseXmlString(text, trim).documentElement.tagName).toBe(name)
})

// The prefix of this message is added where xmldom fails, so these cases count on there being no
// global DOMParser.
test.each(['<a>', '<a><b c=1/></a>', '<a>&nbsp;</a>', 'x<a/>', '<a/><b/>', '<own:p/>', ''])('%j fails', (text) => {
  expect(() => parseXmlString(text)).toThrow('XML parse error: ')
})

// The scan ahead of parsing throws here, so the message lacks that prefix.
it('refuses a document type, and so every entity bomb', () => {
  const bomb = '<!DOCTYPE a [<!ENTITY b "ha"><!ENTITY c "&b;&b;">]><a>&c;</a>'
  expect(() => parseXmlString(bomb)).toThrow('XML document types are not allowed')
})

it('parses any depth', () => {
  const text = '<a>'.repeat(5000) + '</a>'.repeat(5000)
  expect(parseXmlString(text).documentElement.tagName).toBe('a')
})
