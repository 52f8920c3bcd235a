import { readMarkdownStructure, type MarkdownParserOptions } from '../model'

export interface StructureRequest {
  readonly id: number
  readonly source: string
  readonly options: MarkdownParserOptions
}

self.onmessage = ({ data }: MessageEvent<StructureRequest>) => {
  const { id, source, options } = data
  self.postMessage({ id, structure: readMarkdownStructure(source, options) })
}
