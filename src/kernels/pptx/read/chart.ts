/*
 * Turns a reference to a chart into an element that holds either the chart's record or a message
 * saying why there is none. The part is found through the slide's relationships, then loaded and
 * parsed in the slide's palette and the theme's fonts. Whatever is thrown on the way is caught in
 * loadChart, so a damaged chart doesn't take the rest of its slide with it.
 */
import { readRenderChart, type RenderChart, withThemeFonts } from '@/graphics/charts'
import { parseXmlElement } from '@/ooxml'
import type { PptxElement, PptxTheme } from '@/presentation/model'
import { themeColorDigits } from '@/presentation/model'
import { defined, type XmlElement } from '../xml/element'
import type { ElementContext } from './element-context'
import { pictureInstead } from './picture'
import { relationshipsOf, type Scope } from './scope'

export function readChartElement(reference: XmlElement, { base, scope, fallback }: ElementContext): PptxElement {
  const relId = reference.attributes['r:id']
  const chartPath = scope.part.relationships.get(relId ?? '')?.partPath
  return {
    ...base,
    type: 'chart',
    ...defined({ relId, chartPath, posterRelId: pictureInstead(fallback) }),
    ...(chartPath === undefined
      ? { chartLoadError: 'The chart is missing from the file.' }
      : loadChart(chartPath, scope)),
  }
}

function loadChart(path: string, scope: Scope): { chart: RenderChart } | { chartLoadError: string } {
  try {
    const source = scope.deck.file.load(path)!
    const chart = readChartMarkup(source, scope)
    // The workbook's relationship id is taken from the raw markup, with or without a namespace
    // prefix on the tag: `r:id="rId1"` gives `rId1`. It is looked up in the chart's own
    // relationships, not the slide's.
    const external = /<(?:\w+:)?externalData\b[^>]*\s\w+:id\s*=\s*"([^"]*)"/.exec(source)?.[1]
    const workbook = relationshipsOf(scope.deck.file, path).get(external ?? '')
    if (!workbook) return { chart }
    const { isExternal, target, partPath } = workbook
    return {
      chart: {
        ...chart,
        externalData: { target: partPath ?? target, ...(isExternal && { targetMode: 'External' }) },
      },
    }
  } catch (error) {
    return { chartLoadError: error instanceof Error ? error.message : String(error) }
  }
}

/**
 * The record of a chart part's markup, in the colours and fonts of a slide. A deck's own record of its theme knows whether
 * its letters are light.
 */
export function readChartMarkup(
  source: string,
  { inheritance: { palette } }: Scope,
  colors: Pick<PptxTheme, 'colors'> = palette.theme,
): RenderChart {
  const { theme } = palette
  // A name goes through the palette's slots when the colours are the theme's own or have no entry
  // for it. Other records are asked by the name as it stands.
  const colorOf = (name: string) =>
    themeColorDigits(colors, colors === theme || !colors.colors[name] ? palette.slotOf(name) : name)
  // What new files write where the theme names no font.
  const { majorFont: { latin: major = 'Arial' } = {}, minorFont: { latin: minor = 'Arial' } = {} } = theme
  return withThemeFonts(readRenderChart(parseXmlElement(source), colorOf, true), { major, minor })
}
