import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { PagePictures } from './pagePictures.ts'
import { StandInView } from '../../../test/support/standInView.ts'

const sent: string[] = []
let pictures: PagePictures
let view: StandInView

beforeEach(() => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  sent.length = 0
  pictures = new PagePictures((picture) => void sent.push(picture.toString()))
  view = new StandInView()
  pictures.show(view)
})

const play = (text: string) =>
  view.play('Page.screencastFrame', { data: Buffer.from(text).toString('base64'), sessionId: 1 })
const countAcknowledged = () => view.list('Page.screencastFrameAck').length

test('a window that is behind gets the latest picture, and the browser goes on making them', () => {
  for (const text of ['a', 'b', 'c', 'd']) play(text)
  expect([sent, countAcknowledged()]).toEqual([['a', 'b'], 2])
  pictures.drawn()
  // `d` has replaced `c`, yet both are acknowledged once `d` goes out, as the browser holds back
  // further frames while two stay open.
  expect([sent, countAcknowledged()]).toEqual([['a', 'b', 'd'], 4])
})

test('what the browser has left out of a movement is in the picture of the page at rest', () => {
  // Otherwise `a` would come within the rest time of the initial 0 and count as movement.
  vi.advanceTimersByTime(1000)
  play('a')
  vi.advanceTimersByTime(1000)
  expect(view.list('Page.startScreencast')).toHaveLength(1)
  for (const text of ['b', 'c', 'd']) play(text)
  vi.advanceTimersByTime(1000)
  // The window shows nothing, so the browser rests as well.
  expect(view.list('Page.startScreencast')).toHaveLength(1)
  // Three pictures went out, so the fourth call finds the count at zero and must leave it there.
  for (let picture = 0; picture < 4; picture++) pictures.drawn()
  vi.advanceTimersByTime(1000)
  play('e')
  vi.advanceTimersByTime(1000)
  expect(view.list('Page.startScreencast')).toHaveLength(2)
})
