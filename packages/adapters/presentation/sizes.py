"""Keeps texts that were too long as small as PowerPoint has made them. The office has its own measure: lines break anew, or all is tiny."""

from com.sun.star.beans.PropertyState import AMBIGUOUS_VALUE
from com.sun.star.style.LineSpacingMode import PROP

from deck import question
from unreadable import SMALLER

LETTER_SIZES = 'CharHeight', 'CharHeightAsian', 'CharHeightComplex'  # The last is for Arabic and Hebrew.


@question
def has_smaller_texts(slide):
    return any(names.get('name', '').startswith(SMALLER) for names in slide.iter('p:cNvPr'))


def keep_sizes(slide):
    """The office is slow to hand out shapes, paragraphs and their parts. Maps have thousands of shapes, and songs hundreds of slides."""
    shapes = slide.Links
    for name in shapes.ElementNames:
        if not name.startswith(SMALLER):
            continue
        shape = shapes.getByName(name)
        # Where nobody has filled the place of a table or film, the deck has a text that the office lacks.
        if not hasattr(shape, 'createTextCursor'):
            continue
        scale, closer, differs, _ = map(float, name.removeprefix(SMALLER).split())
        whole = shape.createTextCursor()
        whole.gotoStart(False)
        whole.gotoEnd(True)
        if scale < 100:
            is_mixed = AMBIGUOUS_VALUE in whole.getPropertyStates(LETTER_SIZES)
            for part in [part for paragraph in shape for part in paragraph] if is_mixed else [whole]:
                sizes = part.getPropertyValues(LETTER_SIZES)
                # PowerPoint takes whole points.
                part.setPropertyValues(LETTER_SIZES, tuple(float(int(size * scale / 100 + 0.5)) for size in sizes))
        for paragraph in shape if differs else [whole]:
            lines = paragraph.ParaLineSpacing
            if lines.Mode == PROP:
                lines.Height -= round(closer)
                paragraph.ParaLineSpacing = lines
