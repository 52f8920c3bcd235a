/** "rgb(1, 2, 3)" or "rgba(1, 2, 3, 0.5)": colours stay texts until something is drawn. */
export type ColorText = string

/** A colour of the older drawing records: red in the lowest byte. */
export function gdiColor(reference: number): ColorText {
  return `rgb(${reference & 255}, ${(reference >>> 8) & 255}, ${(reference >>> 16) & 255})`
}

/** A colour of the newer drawing records: blue in the lowest byte, alpha in the highest. */
export function emfPlusColor(argb: number): ColorText {
  const alpha = argb >>> 24
  const channels = `${(argb >>> 16) & 255}, ${(argb >>> 8) & 255}, ${argb & 255}`
  return alpha === 255 ? `rgb(${channels})` : `rgba(${channels}, ${Number((alpha / 255).toFixed(4))})`
}

export function mixArgbColors(first: number, second: number, t: number): ColorText {
  let mixed = 0
  for (let shift = 24; shift >= 0; shift -= 8) {
    const channel = Math.round(((first >>> shift) & 255) * (1 - t) + ((second >>> shift) & 255) * t)
    mixed = ((mixed << 8) | channel) >>> 0
  }
  return emfPlusColor(mixed)
}

export type Rgba = readonly [red: number, green: number, blue: number, alpha: number]

const COLOR = /^rgba?\(\s*([\d.]+)\s*,\s*([\d.]+)\s*,\s*([\d.]+)\s*(?:,\s*([\d.]+)\s*)?\)$/

/** Four values up to 255; opaque black for a text that is no colour. */
export function parseRgbColor(text: ColorText): Rgba {
  const match = COLOR.exec(text)
  if (!match) return [0, 0, 0, 255]
  const alpha = match[4] === undefined ? 255 : Math.round(255 * Number(match[4]))
  return [Number(match[1]), Number(match[2]), Number(match[3]), alpha]
}
