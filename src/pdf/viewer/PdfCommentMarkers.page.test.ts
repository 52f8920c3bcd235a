/*
 * Mounts the marker component alone on a sheet of known size and compares where its buttons land
 * with numbers worked out by hand.
 */
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import type { PdfComment } from '../editing/records'
import PdfCommentMarkers from './PdfCommentMarkers.vue'

test('marks of commented words stand beside the text, one below the other', () => {
  const sheet = document.createElement('div')
  sheet.style.cssText = 'position: absolute; left: 0; top: 0; width: 400px; height: 500px'
  document.body.append(sheet)
  const facts = { type: 'Highlight', pageNumber: 1, contents: '', author: '', subject: '', date: '' }
  const anchors = [0.5, 0.1, 0.12, 0.99].map((y, index): PdfComment => ({
    ...facts,
    id: String(index),
    rect: { x: 0.2, y, width: 0.3, height: 0.02 },
    done: false,
    editable: true,
  }))
  const markers = mount(PdfCommentMarkers, { attachTo: sheet, props: { anchors } })
  const places = markers.findAll('button').map(({ element }) => {
    const { left, top } = element.getBoundingClientRect()
    return [left, top]
  })
  // Heights are shares of 500px: 0.5 gives 250 and 0.1 gives 50. 0.12 would give 60, but moves to
  // 80 to stay 30px below its neighbour, and 0.99 stops at 470, 30px above the edge.
  expect(places).toEqual([
    [372, 250],
    [372, 50],
    [372, 80],
    [372, 470],
  ])
  markers.unmount()
  sheet.remove()
})
