import { StructureReading, type MarkdownParserOptions, type MarkdownStructure } from '../model'

export interface StructureRequest {
  readonly id: number
  readonly source: string
  readonly options: MarkdownParserOptions
}

export interface StructureAnswer {
  readonly id: number
  readonly structure: MarkdownStructure
  /** False for what can be shown of a long text before all of it is read. */
  readonly isWhole: boolean
}

let latest = 0
let reading = new StructureReading()
let settings = JSON.stringify({})
/** How much of the text has been shown. */
let shown = 0

const answer = (id: number, isWhole: boolean) => {
  shown = reading.end
  self.postMessage({ id, structure: reading.getStructure(), isWhole } satisfies StructureAnswer)
}

self.onmessage = async ({ data: { id, source, options } }: MessageEvent<StructureRequest>) => {
  latest = id
  const wanted = JSON.stringify(options)
  if (wanted !== settings) {
    settings = wanted
    reading = new StructureReading(options)
  }
  const begun = performance.now()
  let pause = begun + 30
  let nextAnswer = pause
  for (const _ of reading.read(source)) {
    const now = performance.now()
    if (now < pause) continue
    // Nothing that is on the screen goes away because it is read again.
    if (now > nextAnswer && reading.end > shown) {
      answer(id, false)
      // The more there is, the longer it takes to hand over.
      nextAnswer = now + 3 * (now - begun)
    }
    await new Promise((resolve) => setTimeout(resolve))
    if (latest !== id) return
    pause = performance.now() + 30
  }
  answer(id, true)
}
