/*
 * Drives the pointer handlers over a made-up video and compares what they send with one string.
 * Each step names a handler and a position on the page. Messages are logged as "x,y:mask" and
 * presses as "press", in order of arrival, so a wrong sequence fails like a wrong point.
 */
import { expect, it } from 'vitest'
import { createVideoPointer } from './video-pointer'

/** A 1600 by 900 desktop in a square of 800: the picture lies between y = 175 and y = 625. */
function play(
  steps: [handler: string, x: number, y: number, more?: object][],
  size = { videoWidth: 1600, videoHeight: 900 },
) {
  // The scale is 800 / 1600 = 0.5, so the page's (1, 176) is the desktop's (2, 2), and (800, 625)
  // would be (1600, 900), clamped to (1599, 899).
  const log: string[] = []
  const video = { ...size, getBoundingClientRect: () => new DOMRect(0, 0, 800, 800) } as HTMLVideoElement
  const pointer = createVideoPointer({
    video: () => video,
    inputReady: () => true,
    send: (message) =>
      message.type === 'pointer' && log.push(`${message.x},${message.y}:${message.button_mask}`),
    onPress: () => log.push('press'),
    onRelease() {},
  })
  for (const [handler, clientX, clientY, more] of steps) {
    pointer[`on${handler}` as 'onWheel']({ clientX, clientY, button: 0, ...more } as WheelEvent)
  }
  return log.join(' ')
}

it.each<[string, Parameters<typeof play>[0], string]>([
  [
    'a press on a bar',
    [
      ['PointerDown', 400, 100],
      ['PointerUp', 400, 100],
    ],
    '',
  ],
  ['the last pixel', [['PointerDown', 800, 625, { button: 2 }]], 'press 1599,899:4'],
  [
    'a wheel step',
    [
      ['Wheel', 1, 176, { deltaY: -3 }],
      ['Wheel', 1, 176, { deltaY: 0 }],
    ],
    '2,2:8 2,2:0',
  ],
  [
    'a drag that ends on a bar',
    [
      ['PointerDown', 1, 176],
      ['PointerUp', 1, 100],
    ],
    'press 2,2:1 2,2:0',
  ],
  [
    'a drag out of the pane',
    [
      ['PointerDown', 1, 176],
      ['PointerLeave', -5, 176],
      ['PointerMove', 2, 176],
    ],
    'press 2,2:1 2,2:0 4,2:0',
  ],
])('maps %s', (_name, steps, sent) => expect(play(steps)).toBe(sent))

// At 1280 by 960 the scale is 0.625 and the picture starts at y = 100, so (400, 400) becomes (640,
// 480).
it('takes the desktop for 1280 by 960 until the video knows better', () => {
  expect(play([['PointerMove', 400, 400]], { videoWidth: 0, videoHeight: 0 })).toBe('640,480:0')
})
