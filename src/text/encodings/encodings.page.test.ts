/*
 * Registers the shared encoding cases, with no checks of its own.
 */
import { describeEncodings } from './encodings.cases'

describeEncodings()
