/*
 * Measures opening, taking over, typing and saving with a document of 100,000 paragraphs. Costly
 * preparation happens in the outer function of a benchmark, and the function that it returns does
 * the repeated work.
 */
import type { Benchmarks } from '../../../tools/bench/benchmark'
import { largeDocument } from './large-document.fixture'
import { WordKernel } from './word-kernel'

const COUNT = 100_000

function openLarge(): WordKernel {
  const kernel = new WordKernel()
  kernel.open(largeDocument(COUNT))
  return kernel
}

/**
 * Types into the block in the middle, each letter behind the last one. A refusal throws, lest a
 * failed edit be measured.
 */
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
    const bytes = largeDocument(COUNT)
    return () => new WordKernel().open(bytes)
  },
  'take over 100,000 paragraphs from a live base': () => {
    const base = openLarge().exportLiveBase()
    return () => new WordKernel().restoreLiveBase(base)
  },
  'type a letter into 100,000 paragraphs': () => typer(openLarge()),
  'save 100,000 paragraphs after a letter': () => {
    // One letter and one save come first, so later rounds don't include building the saver's first
    // result.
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
