/*
 * Checks which fonts and characters a host's resolver is asked for as a document's parts change.
 * The resolver notes requests for three families and reports every font as missing. The steps
 * build on each other, since characters already asked for aren't asked for again until the session
 * changes.
 */
import { effectScope, shallowReactive, shallowRef } from 'vue'
import { expect, test, vi } from 'vitest'
import type { FontResolver } from '@/text/fonts'
import { type FontUse, useDocumentFonts } from './document-fonts'

test('a host is asked for the fonts of a document, and for more when others are chosen or characters added', async () => {
  const asked: string[] = []
  const fontResolver: FontResolver = {
    resolve(request) {
      const { family, characters = '', documentId } = request
      // Others are asked for in place of these.
      if (/^(?:Arial|Georgia|Impact)$/.test(family)) {
        // Sorted, so that the order of letters in a text doesn't matter.
        asked.push(`${documentId}: ${family} ${[...characters].toSorted().join('')}`)
      }
      return Promise.resolve({ requestedFamily: family, missing: true })
    },
  }
  const page = (text: string, family?: string): FontUse[] => [{ text, font: { family } }]
  const parts = shallowRef([page('ab', 'Georgia'), page('cd')])
  const session = shallowRef<object>({})
  const scope = effectScope()
  // Waits through the pause after a change, compares without regard to order or repeats, then
  // empties the list so that the next step sees only new requests.
  const seen = async (...expected: string[]) => {
    await vi.waitFor(() => expect(new Set(asked)).toEqual(new Set(expected)))
    asked.length = 0
  }
  scope.run(() =>
    useDocumentFonts({
      format: 'pptx',
      session: () => session.value,
      props: shallowReactive({ fontResolver, documentId: 'plan' }),
      defaultFamily: () => 'Arial',
      parts: () => parts.value,
      usesOf: (part) => part,
      onError: (error) => expect.unreachable(error.message),
    }),
  )
  await seen('plan: Georgia ab', 'plan: Arial cd')
  // "ba" brings Georgia nothing beyond "ab", so only Impact is asked for.
  parts.value = [page('ba', 'Georgia'), page('cd', 'Impact')]
  await seen('plan: Impact cd')
  // The new "c" makes Georgia be asked for again, with all its characters rather than the new one
  // alone.
  parts.value = [...parts.value, page('abc', 'Georgia')]
  await seen('plan: Georgia abc')
  // A new session forgets everything. Arial is asked for without characters: no part uses it any
  // more, but the default font is always included.
  session.value = {}
  await seen('plan: Georgia abc', 'plan: Impact cd', 'plan: Arial ')
  scope.stop()
})
