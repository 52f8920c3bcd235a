// One process for each file, so that no benchmark inherits another's memory. Arguments: the bundled module, a word.
import { measure } from './measure.mjs'

const [module, word] = process.argv.slice(2)
const { benchmarks } = await import(module)
for (const [name, prepare] of Object.entries(benchmarks)) {
  if (!name.includes(word)) continue
  try {
    process.send({ name, results: await measure(await prepare()) })
  } catch (error) {
    process.send({ name, error: String(error.stack ?? error) })
  }
}
process.disconnect()
