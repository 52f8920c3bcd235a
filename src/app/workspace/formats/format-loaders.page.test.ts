import { expect, test } from 'vitest'
import type { EditorBindingContext } from '@/core/artifacts'
import { detectPlatform } from '../platform'
import { formatContributionLoaders, type LoaderKey } from './format-loaders'

const loaders = formatContributionLoaders(detectPlatform())
/** Of these the workspace keeps drafts, or there is nothing to keep. */
const others: readonly LoaderKey[] = ['epub', 'ofd', 'pdf']
const editors = (Object.keys(loaders) as LoaderKey[]).filter((key) => !others.includes(key))

// The workspace knows there what its drafts have of that work: nobody is asked to go back to what was saved since.
test.each(editors)('unsaved work of %s is kept in the workspace’s store', async (key) => {
  const recoveryStore = {}
  const [contribution] = await loaders[key]!()
  const context = { fileName: 'a', role: 'editor', ribbonMode: 'desktop', services: { recoveryStore } }
  const { props } = contribution!.createBinding(context as unknown as EditorBindingContext)
  expect(props.recoveryStore).toBe(recoveryStore)
})
