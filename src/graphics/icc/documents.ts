/*
 * Checks ICC profiles by converting a coarse grid of colours and comparing the results with those
 * of the transicc program. Opening a profile reads its colour space and converts one colour, so a
 * profile that can't be used fails there with its own code. The check then needs only the opened
 * bytes, converter and component count.
 */
import { execFile } from 'node:child_process'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { DocumentKind } from '../../../tools/documents/kind'
import { createIccConverter, type IccConverter } from './index'

interface Profile {
  readonly bytes: Uint8Array
  readonly converter: IccConverter
  readonly components: number
}

/**
 * The keys are the header's four-character signatures, hence the space after RGB. Other signatures
 * count as three components.
 */
const COMPONENTS: Readonly<Record<string, number>> = { GRAY: 1, 'RGB ': 3, CMYK: 4 }
const STEPS = [0, 0.2, 0.5, 0.8, 1]

/**
 * Grows by a factor of five per component: 5 colours for grey, 125 for RGB, 625 for CMYK. The
 * single empty colour ends the recursion.
 */
function samples(components: number): number[][] {
  if (components === 0) return [[]]
  return samples(components - 1).flatMap((rest) => STEPS.map((value) => [...rest, value]))
}

/** What Little CMS makes of the same colours, where it's installed. */
async function secondOpinion(profile: Uint8Array, colors: readonly number[][]): Promise<number[][] | undefined> {
  const file = join(tmpdir(), `profile-${process.pid}.icc`)
  // Inks go to transicc in percent, other colours from 0 to 255: 0.2 is written as 20 or 51.
  const scale = colors[0]!.length === 4 ? 100 : 255
  const input = colors.map((color) => color.map((value) => value * scale).join(' ')).join('\n')
  await writeFile(file, profile)
  try {
    const run = promisify(execFile)('transicc', [`-i${file}`, '-o*sRGB', '-t0', '-s', '-v0', '-n'])
    run.child.stdin!.end(`${input}\n`)
    const { stdout } = await run
    return stdout
      .trim()
      .split('\n')
      .map((line) => line.trim().split(/\s+/).map(Number))
  } catch (error) {
    // A missing program gives no opinion, and the check then passes without comparing.
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  } finally {
    await rm(file, { force: true })
  }
}

export const documents: DocumentKind<Profile> = {
  extensions: ['icc'],
  async open(bytes) {
    const code = createRequire(import.meta.url).resolve('pdfjs-dist/wasm/qcms_bg.wasm')
    const converter = await createIccConverter(() => readFile(code))
    const components = COMPONENTS[new TextDecoder('latin1').decode(bytes.subarray(16, 20))] ?? 3
    try {
      converter.convert(Array<number>(components).fill(0), { profile: bytes })
    } catch (error) {
      throw Object.assign(error as Error, { code: 'invalid-profile' })
    }
    return { bytes, converter, components }
  },
  checks: {
    async 'colours as Little CMS gives them'({ bytes, converter, components }) {
      const colors = samples(components)
      const expected = await secondOpinion(bytes, colors)
      if (!expected) return
      colors.forEach((color, index) => {
        // The steps are brought to whole bytes first, so 0.5 becomes 128/255.
        const rounded = color.map((value) => Math.round(value * 255) / 255)
        const own = converter.convert(rounded, { profile: bytes })
        const other = expected[index]!
        // Text that isn't a number becomes NaN, which fails this comparison too.
        const isNear = own.every((value, channel) => Math.abs(value - other[channel]!) <= 3)
        if (!isNear) throw new Error(`${color.join(' ')} gives ${own.join(' ')}, not ${other.join(' ')}`)
      })
    },
  },
}
