import { fileURLToPath } from 'node:url'
import { mergeConfig } from 'vite'
import suite from '../../vite.config.ts'

/** A host builds the editors together with its own page, and needs all that the suite's build has. */
export default mergeConfig(suite, { root: fileURLToPath(new URL('.', import.meta.url)) })
