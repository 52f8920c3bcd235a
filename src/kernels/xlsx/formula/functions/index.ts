import type { FunctionTable } from './definition'
import { MATHS } from './maths'

/** All functions by name, in capitals and without the prefixes that files use. */
export const FUNCTIONS: FunctionTable = { ...MATHS }
