import type { Benchmarks } from '../../../tools/bench/benchmark'
import { createPackage } from './package/new-package'
import { WordKernel } from './word-kernel'

const COUNT = 100_000

function largePackage(): Uint8Array<ArrayBuffer> {
  const paragraphs = Array.from({ length: COUNT }, (_, index) => {
    const id = (index + 1).toString(16).toUpperCase().padStart(8, '0')
    return (
      `<w:p w14:paraId="${id}"><w:pPr><w:spacing w:after="120"/></w:pPr><w:r><w:rPr><w:b/></w:rPr><w:t xml:space="preserve">Clause ${index} </w:t></w:r>` +
      '<w:r><w:t>binds the parties and their successors in every respect.</w:t></w:r></w:p>'
    )
  })
  return createPackage({ body: paragraphs.join('') })
}

function openLarge(): WordKernel {
  const kernel = new WordKernel()
  kernel.open(largePackage())
  return kernel
}

function typer(kernel: WordKernel) {
  const { id: blockId } = kernel.document.blocks[COUNT / 2]!
  let offset = 3
  return () => {
    const { receipt } = kernel.execute({
      commands: [{ type: 'text.insert', at: { blockId, offset: offset++ }, text: 'a' }],
      intents: [{ tracked: false }],
    })
    if (receipt.error) throw new Error(receipt.error.message)
  }
}

export const benchmarks: Benchmarks = {
  'open 100,000 paragraphs': () => {
    const bytes = largePackage()
    return () => new WordKernel().open(bytes)
  },
  'take over 100,000 paragraphs from a live base': () => {
    const base = openLarge().exportLiveBase()
    return () => new WordKernel().restoreLiveBase(base)
  },
  'type a letter into 100,000 paragraphs': () => typer(openLarge()),
  'save 100,000 paragraphs after a letter': () => {
    const kernel = openLarge()
    const type = typer(kernel)
    type()
    kernel.save()
    return () => {
      type()
      kernel.save()
    }
  },
}
