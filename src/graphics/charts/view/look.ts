import { createApp, h } from 'vue'
import { OpenXmlPackage, parseTheme, parseXmlString, XmlParser } from '@/ooxml'
import type { Drawings } from '../../../../tools/look/drawing'
import { parseDrawingmlChart, type SchemeColors } from '../model'
import { UiChartCanvas } from './index'

const SLOTS: Readonly<Record<string, string>> = { tx1: 'dk1', bg1: 'lt1', tx2: 'dk2', bg2: 'lt2' }

function schemeColors(file: OpenXmlPackage): SchemeColors {
  const path = [...file.entries.keys()].find((name) => name.endsWith('theme/theme1.xml'))
  const theme = path && parseTheme(parseXmlString(file.load(path)!).documentElement, new XmlParser())
  return (name) => (theme ? theme.colorScheme?.colors[SLOTS[name] ?? name] : undefined)
}

/** All charts of a document, in the order of their parts. */
const draw: Drawings[string] = (bytes) => {
  const file = new OpenXmlPackage(bytes)
  const colors = schemeColors(file)
  const number = (name: string) => Number(/\d+(?=\.xml$)/.exec(name)?.[0] ?? 0)
  const names = [...file.entries.keys()]
    .filter((name) => /charts\/chart\d*\.xml$/.test(name))
    .toSorted((a, b) => number(a) - number(b))
  const charts = names.map((name) => ({ name, data: parseDrawingmlChart(parseXmlString(file.load(name)!), colors) }))
  const element = document.body.appendChild(document.createElement('div'))
  element.style.cssText = 'display: flex; flex-wrap: wrap; gap: 16px; width: 1230px; font: 11px sans-serif'
  const show = ({ name, data }: (typeof charts)[number]) =>
    h('div', [`${name.split('/').at(-1)} ${data.rawType}`, h(UiChartCanvas, { width: 398, height: 240, data })])
  createApp({ render: () => charts.map(show) }).mount(element)
  return element
}

export const drawings: Drawings = { docx: draw, xlsx: draw, pptx: draw }
