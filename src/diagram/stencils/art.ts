import { icons } from '@iconify-json/fluent-emoji-high-contrast'
import { formatPathData, parsePathData, transformPath } from '../model'

/** A picture's parts, each painted by itself: path data in a box of 32 by 32. Several pictures together may be larger. */
export type Art = readonly string[]

function partsOf(name: string): string[] {
  const body = icons.icons[name]!.body.replaceAll(/<(defs|mask)\b.*?<\/\1>/g, '')
  return Array.from(body.matchAll(/<path\b[^>]*? d="([^"]*)"/g), ([, d]) => d!)
}

/** Black pictures by their names, such as "bear"; or several as "bat 0 0 .7 + bat 14 13 .55", each placed and scaled. */
export function art(text: string): Art {
  return text.split(' + ').flatMap((part) => {
    const [name, x, y, scale] = part.split(' ')
    const paths = partsOf(name!)
    if (!scale) return paths
    const place = [+scale, 0, 0, +scale, Number(x), Number(y)] as const
    return paths.map((d) => formatPathData(transformPath(parsePathData(d), place)))
  })
}
