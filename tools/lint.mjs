// npm run lint [-- path ...]: faults in the code, imports against the layers, and formatting (npm run format mends it).
import { runTool } from './run.mjs'

const paths = process.argv.slice(2)
const faults = await runTool('oxlint', '--type-aware', '--deny-warnings', ...paths)
const format = await runTool('oxfmt', '--check', ...paths)
process.exitCode = faults || format
