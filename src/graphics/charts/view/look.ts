/*
 * Draws the charts of an office document side by side on a page, each under the name of its part.
 * The three formats share one function, since it finds charts and theme by the ends of their
 * paths. The colours of the theme are looked up first and then handed to the reader of each chart.
 */
import { OpenXmlPackage, parseXmlElement, xmlChild } from '@/ooxml'
import type { Drawings } from '../../../../tools/look/drawing'
import { readRenderChart, type SchemeColors } from '../model'
import { renderChartNode } from '../slides'

/**
 * Charts may name colours by their role in the document, while the theme lists them by slot: tx1
 * is found under a:dk1.
 */
const SLOTS: Readonly<Record<string, string>> = { tx1: 'dk1', bg1: 'lt1', tx2: 'dk2', bg2: 'lt2' }
const [WIDTH, HEIGHT] = [398, 240]

function schemeColors(file: OpenXmlPackage): SchemeColors {
  // Without a theme every colour is undefined.
  const path = [...file.entries.keys()].find((name) => name.endsWith('theme/theme1.xml'))
  const theme = path === undefined ? undefined : parseXmlElement(file.load(path)!)
  const scheme = xmlChild(xmlChild(theme, 'a:themeElements'), 'a:clrScheme')
  return (name) => {
    const slot = xmlChild(scheme, `a:${SLOTS[name] ?? name}`)
    // System colours have a name as their value; the actual colour stands in `lastClr`.
    return xmlChild(slot, 'a:srgbClr')?.attributes.val ?? xmlChild(slot, 'a:sysClr')?.attributes.lastClr
  }
}

/** All charts of a document, in the order of their parts. */
const drawAll: Drawings[string] = (bytes) => {
  const file = new OpenXmlPackage(bytes)
  const colors = schemeColors(file)
  // Compares numbers rather than texts, so chart10 comes after chart2. The 1000 puts chartEx parts
  // last: chartEx3 counts as 1003.
  const number = (name: string) => Number(/\d+(?=\.xml$)/.exec(name)?.[0] ?? 0) + (name.includes('chartEx') ? 1000 : 0)
  const names = [...file.entries.keys()]
    .filter((name) => /charts\/chart(?:Ex)?\d*\.xml$/.test(name))
    .toSorted((a, b) => number(a) - number(b))
  const list = document.body.appendChild(document.createElement('div'))
  // Three charts fit in a row: 3 × 398 and two gaps of 16 make 1226.
  list.style.cssText = 'display: flex; flex-wrap: wrap; gap: 16px; width: 1230px; font: 11px sans-serif'
  for (const name of names) {
    const xml = parseXmlElement(file.load(name)!)
    const item = list.appendChild(document.createElement('div'))
    item.append(name.split('/').at(-1)!)
    const box = item.appendChild(document.createElement('div'))
    box.style.cssText = `width: ${WIDTH}px; height: ${HEIGHT}px`
    box.append(renderChartNode({ document }, { chart: readRenderChart(xml, colors), width: WIDTH, height: HEIGHT }))
  }
  return list
}

export const drawings: Drawings = { docx: drawAll, xlsx: drawAll, pptx: drawAll }
