/*
 * Builds small `a:custGeom` fragments around path markup, parses them, and compares the result
 * with the expected path data or with what comes back after writing and reading again. The other
 * cases hold outlines that must give nothing, either on reading or on writing.
 */
import { parseXmlElement } from '@/ooxml'
import { expect, test } from 'vitest'
import {
  drawingmlCustomGeometrySvgPath,
  drawingmlCustomGeometryXml,
  parseDrawingmlCustomGeometry,
} from './custom-geometry'

const MAIN = 'http://schemas.openxmlformats.org/drawingml/2006/main'

function read(paths: string) {
  const text = `<a:custGeom xmlns:a="${MAIN}"><a:avLst/><a:pathLst>${paths}</a:pathLst></a:custGeom>`
  return parseDrawingmlCustomGeometry(parseXmlElement(text))
}

/**
 * The y of 0.5 is rounded to 1 on reading, which is why the path data below begins with "M 0 1".
 */
const MOVE = '<a:moveTo><a:pt x="0" y="0.5"/></a:moveTo>'

test('geometries survive being written and read', () => {
  const curve = '<a:cubicBezTo><a:pt x="1" y="2"/><a:pt x="3" y="4"/><a:pt x="5" y="6"/></a:cubicBezTo><a:close/>'
  const plain = read(`<a:path w="10" h="20">${MOVE}${curve}</a:path>`)!
  expect(drawingmlCustomGeometrySvgPath(plain.commands)).toBe('M 0 1 C 1 2 3 4 5 6 Z')
  // One path without settings is described by `commands` alone, so the key must be missing.
  expect(plain).not.toHaveProperty('paths')
  const two = read(`<a:path w="9" h="9" fill="none">${MOVE}</a:path><a:path w="9" h="9" stroke="0">${MOVE}</a:path>`)!
  expect(two.paths).toMatchObject([{ fill: 'none' }, { stroke: false }])
  for (const geometry of [plain, two]) {
    // The writer leaves the prefix undeclared, so it is declared here before the text can be
    // parsed by itself.
    const written = drawingmlCustomGeometryXml(geometry)!.replace('<a:custGeom>', `<a:custGeom xmlns:a="${MAIN}">`)
    expect(parseDrawingmlCustomGeometry(parseXmlElement(written))).toEqual(geometry)
  }
})

// One bad part is enough to refuse the whole geometry: `hc` is no number, so that point has no
// coordinate.
test.each([
  ['no path', ''],
  ['no size', `<a:path w="10">${MOVE}</a:path>`],
  ['different sizes', `<a:path w="9" h="9">${MOVE}</a:path><a:path w="8" h="9">${MOVE}</a:path>`],
  ['no move first', '<a:path w="9" h="9"><a:close/></a:path>'],
  ['a calculated point', '<a:path w="9" h="9"><a:moveTo><a:pt x="hc" y="0"/></a:moveTo></a:path>'],
  ['an arc', `<a:path w="9" h="9">${MOVE}<a:arcTo wR="1" hR="1" stAng="0" swAng="9"/></a:path>`],
])('a geometry with %s is not read', (_, paths) => expect(read(paths)).toBeUndefined())

test('geometries that a file cannot hold are not written', () => {
  const commands = [{ type: 'move', x: 0, y: 0 }] as const
  expect(drawingmlCustomGeometryXml({ width: 0, height: 5, commands })).toBeUndefined()
  expect(drawingmlCustomGeometryXml({ width: 5, height: 5, commands: [] })).toBeUndefined()
  const arc = { type: 'arc', rx: 1, ry: 1, largeArc: true, sweep: false, x: 2, y: 2 } as const
  // The move could be written, but the arc after it makes the whole result undefined.
  expect(drawingmlCustomGeometryXml({ width: 5, height: 5, commands: [...commands, arc] })).toBeUndefined()
  expect(drawingmlCustomGeometrySvgPath([arc])).toBe('A 1 1 0 1 0 2 2')
})
