/*
 * Checks the crop arithmetic from reading settings, through nesting and fitting into a box, to the
 * clip text. Expected numbers stand in the order top, right, bottom, left.
 */
import { expect, test } from 'vitest'
import {
  composeVisualCrop,
  fittedVisualCropInsets,
  readVisualCrop,
  visualCropInsetPath,
  type FittedPicture,
  type VisualCrop,
} from './visual-crop.ts'

/** Sides in the order top, right, bottom, left. */
const sides = ({ top, right, bottom, left }: VisualCrop) => [top, right, bottom, left]
const crop = (top: number, right: number, bottom: number, left: number): VisualCrop => ({ top, right, bottom, left })

// A null falls through to the `crop` record, so right becomes 7. An empty text does not, so bottom
// is 0 and the 8 is ignored.
test.each([
  [undefined, [0, 0, 0, 0]],
  [{ cropTop: 150, cropLeft: -5, crop: { right: '20' } }, [100, 20, 0, 0]],
  [{ cropRight: null, cropBottom: '', crop: { right: 7, bottom: 8, left: NaN } }, [0, 7, 0, 0]],
  [{ cropTop: [5], cropLeft: {}, crop: [1] }, [0, 0, 0, 0]],
])('%j cuts %j', (settings, expected) => {
  expect(sides(readVisualCrop(settings))).toEqual(expected)
})

// The second cut takes 10% of the 90% left over, hence 19. Where 60 and 50 already use up the
// width, a further left cut adds nothing, while the top still takes its 10.
test.each([
  [[], [0, 0, 0, 0]],
  [
    [{ cropLeft: 10 }, { crop: { left: 10 } }],
    [0, 0, 0, 19],
  ],
  [
    [
      { cropLeft: 60, cropRight: 50 },
      { cropLeft: 10, cropTop: 10 },
    ],
    [10, 50, 0, 60],
  ],
  [
    [{ cropTop: 100 / 3 }, { cropTop: 50, cropBottom: 50 }],
    [66.66666667, 0, 33.33333333, 0],
  ],
])('%j nested cut %j', (crops, expected) => {
  const { cropTop, cropRight, cropBottom, cropLeft } = composeVisualCrop(...crops)
  expect([cropTop, cropRight, cropBottom, cropLeft]).toEqual(expected)
})

/**
 * Fitted whole, this picture covers 56.25% of the box height and leaves 21.875% free above and
 * below. A top crop of 10 then gives 21.875 + 5.625 = 27.5.
 */
const square = { sourceWidth: 1920, sourceHeight: 1080, width: 1000, height: 1000 }

test.each<[object, FittedPicture, number[]]>([
  [{ cropTop: 10 }, square, [27.5, 0, 21.875, 0]],
  [{ cropTop: 10 }, { ...square, positionY: 0 }, [5.625, 0, 43.75, 0]],
  [{ cropLeft: 30 }, { ...square, fit: 'cover' }, [0, 0, 0, 14.44444444]],
  [{ cropTop: 10 }, { ...square, fit: 'stretch' }, [10, 0, 0, 0]],
  [{ cropTop: 10 }, { ...square, sourceWidth: 0 }, [10, 0, 0, 0]],
  [{ cropTop: 60, cropBottom: 40 }, square, [60, 0, 40, 0]],
  [{}, square, [0, 0, 0, 0]],
])('%j fitted as %j leaves out %j of the box', (settings, picture, expected) => {
  expect(sides(fittedVisualCropInsets(settings, picture))).toEqual(expected)
})

test.each([
  [crop(0, 60, 0, 40), 'inset(50%)'],
  [crop(27.5, 0, 21.875, 0), 'inset(27.5% 0% 21.875% 0%)'],
  [crop(10, 0.00000001, 0, 0), 'inset(10% 0.00000001% 0% 0%)'],
])('%j is clipped by %s', (insets, path) => {
  expect(visualCropInsetPath(insets)).toBe(path)
})
