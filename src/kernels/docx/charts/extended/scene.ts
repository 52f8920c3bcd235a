import type { ExtendedChartText } from '@/word/session/model'

export interface TextMetric {
  readonly width: number
  readonly ascent: number
  readonly height: number
}

export interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export type Graphic = { readonly kind: string; readonly [member: string]: unknown }
type Style = ExtendedChartText['style']
type Line = { readonly paint: string; readonly width: number }

/** The texts of a chart in the order in which they are measured. The same chart always gives the same ones. */
export class TextSheet {
  readonly texts: ExtendedChartText[] = []

  add(value: string, style: Style): number {
    return this.texts.push({ value, style }) - 1
  }
}

/** What a chart is drawn on: shapes in pixels, and texts by their place among those that were measured. */
export class Scene {
  readonly graphics: Graphic[] = []

  constructor(
    readonly texts: readonly ExtendedChartText[],
    private readonly metrics: readonly TextMetric[],
  ) {}

  size(id: number): TextMetric {
    const size = (this.texts[id]?.style.fontSize ?? 9) * (96 / 72)
    return (
      this.metrics[id] ?? { width: (this.texts[id]?.value.length ?? 0) * size * 0.5, ascent: size, height: size * 1.2 }
    )
  }

  rect(rect: Box, fill: string, line?: Line): void {
    this.graphics.push({ kind: 'rect', rect, fill, line: line ?? { paint: 'none', width: 0 } })
  }

  path(commands: readonly (readonly [string, ...number[]])[], fill: string, line: Line): void {
    this.graphics.push({ kind: 'vectorPath', commands, fill, line })
  }

  line(from: readonly [number, number], to: readonly [number, number], paint: string, width = 1): void {
    if (from[1] === to[1])
      this.graphics.push({ kind: 'rule', from: from[0], to: to[0], y: from[1], line: { paint, width } })
    else this.graphics.push({ kind: 'line', from, to, line: { paint, width } })
  }

  circle(center: readonly [number, number], radius: number, fill: string, line: Line): void {
    this.graphics.push({ kind: 'circle', center, radius, fill, line })
  }

  /** A text by its left, middle or right, and by the middle of its height. */
  text(id: number, x: number, middle: number, align: 'left' | 'center' | 'right' = 'left'): void {
    const { width, height } = this.size(id)
    const left = align === 'left' ? x : align === 'center' ? x - width / 2 : x - width
    this.graphics.push({ kind: 'text', id, x: left, y: middle - height / 2 })
  }

  /** A line of a longer text, by its middle and its top. */
  part(id: number, value: string, x: number, y: number): void {
    this.graphics.push({ kind: 'text', id, value, x, y, anchor: 'middle' })
  }

  /** A text that ends where its mark stands, rising to it. */
  slanted(id: number, x: number, y: number): void {
    const { width, height } = this.size(id)
    const turn = Math.PI / 4
    this.graphics.push({
      kind: 'rotatedText',
      id,
      x: x - width * Math.cos(turn) - (height / 2) * Math.sin(turn),
      y: y + width * Math.sin(turn),
      angle: -45,
    })
  }
}
