const known = new Map<string, Promise<number>>()

/** How large a pixel of the picture is, in pixels of the slide: a third for one made for 288 dots an inch. */
export function densityOf(url: string): Promise<number> {
  let density = known.get(url)
  if (!density) {
    density = fetch(url)
      .then((response) => response.arrayBuffer())
      .then((bytes) => 96 / dotsPerInch(new DataView(bytes)))
    known.set(url, density)
    density.catch(() => known.delete(url))
  }
  return density
}

/** What a PNG or JPEG says of itself; 96 for pictures that say nothing. */
export function dotsPerInch(file: DataView): number {
  const found = file.byteLength < 24 ? 0 : file.getUint32(0) === 0x89_50_4e_47 ? pngDensity(file) : jpegDensity(file)
  return found > 0 ? found : 96
}

function pngDensity(file: DataView): number {
  for (let at = 8; at + 21 <= file.byteLength; at += 12 + file.getUint32(at)) {
    const kind = file.getUint32(at + 4)
    // Dots for each metre.
    if (kind === 0x70_48_59_73) return file.getUint8(at + 16) === 1 ? file.getUint32(at + 8) * 0.0254 : 0
    if (kind === 0x49_44_41_54) return 0
  }
  return 0
}

function jpegDensity(file: DataView): number {
  const isJfif = file.getUint32(0) === 0xff_d8_ff_e0 && file.getUint32(6) === 0x4a_46_49_46
  if (!isJfif) return 0
  const [unit, density] = [file.getUint8(13), file.getUint16(14)]
  return unit === 1 ? density : unit === 2 ? density * 2.54 : 0
}
