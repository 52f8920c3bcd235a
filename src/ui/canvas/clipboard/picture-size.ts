/** In pixels. */
export interface PictureSides {
  readonly width?: number
  readonly height?: number
}

/** The sides that a copied page gives a picture: often only one. Shares of the page say nothing elsewhere. */
export function askedSize(image: Element): PictureSides {
  const side = (name: 'width' | 'height') => {
    const given = (image as HTMLElement).style?.[name] || (image.getAttribute(name) ?? '')
    const [, length, unit] = /^\s*([\d.]+)\s*(px|pt)?\s*$/i.exec(given) ?? []
    return Number(length) > 0 ? { [name]: Number(length) * (unit?.toLowerCase() === 'pt' ? 4 / 3 : 1) } : {}
  }
  return { ...side('width'), ...side('height') }
}

/** A side that isn't asked for follows the other one; a picture that is asked for none has its own size. */
export function shownSize({ width, height }: PictureSides, own: Required<PictureSides>): Required<PictureSides> {
  if (width && height) return { width, height }
  const factor = width ? width / own.width : height ? height / own.height : 1
  return { width: own.width * factor, height: own.height * factor }
}
