"""PowerPoint makes a title that is too long a tenth smaller, never more. The office has its own measure: lines break anew, or all is tiny."""

import itertools

from com.sun.star.drawing.TextFitToSizeType import NONE

from deck import question
from elements import find

BARELY_SMALLER = 75  # Percent.
LETTER_SIZES = 'CharHeight', 'CharHeightAsian', 'CharHeightComplex'  # The last is for Arabic and Hebrew.


@question
def has_smaller_title(slide):
    for shape in slide.iter('p:sp'):
        place = find(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph')
        if place is not None and place.get('type') in ('title', 'ctrTitle'):
            return any(size.get('fontScale') == '90000' for size in shape.iter('a:normAutofit'))
    return False


def is_within_frame(shape):
    place, size = shape.Position, shape.Size
    shape.TextAutoGrowHeight = True
    needed = shape.Size.Height
    shape.TextAutoGrowHeight = False
    shape.Size, shape.Position = size, place
    return needed <= size.Height


def keep_title(slide):
    # Titles stand among the first shapes, and a slide may have hundreds: asking each of them takes long.
    for shape in [slide.getByIndex(number) for number in range(min(slide.Count, 5))]:
        scale = getattr(shape, 'TextFitToSizeScale', 100)
        if not shape.ShapeType.endswith('.TitleTextShape') or scale == 100:
            continue
        usual = shape.TextFitToSize
        sizes = [(part, part.getPropertyValues(LETTER_SIZES)) for part in itertools.chain.from_iterable(shape)]
        shape.TextFitToSize = NONE
        for part, own in sizes:
            part.setPropertyValues(LETTER_SIZES, tuple(size * 0.9 for size in own))
        # Letters that are wider than the deck's own may need a line more. Then it is better a little smaller than out of its frame.
        if scale >= BARELY_SMALLER and not is_within_frame(shape):
            shape.TextFitToSize = usual
            for part, own in sizes:
                part.setPropertyValues(LETTER_SIZES, own)
