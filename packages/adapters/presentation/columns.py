"""Asian letters that stand below each other. Older offices would turn them with their line, newer ones would begin each line at the top."""

from com.sun.star.drawing.TextVerticalAdjust import BLOCK
from com.sun.star.text.WritingMode import TB_RL

from deck import question
from fonts import installed_fonts
from letters import ASIAN_NAMES, WITH_SERIFS
from signs import texts_on


@question
def has_columns(slide):
    return any(frame.get('vert') == 'eaVert' for frame in slide.iter('a:bodyPr'))


def keep_in_one_font(text):
    """Where a font lacks some letters, as do Latin ones and those that the build makes, the office would put the others over each other."""
    letters = text.createTextCursor()
    letters.gotoStart(False)
    name = letters.CharFontNameAsian
    lacks_some = name.startswith(tuple(ASIAN_NAMES)) or name.isascii() and not any(part in name for part in WITH_SERIFS)
    if lacks_some and name.lower() not in installed_fonts():
        letters.gotoEnd(True)
        letters.CharFontNameAsian = 'Noto Sans CJK SC'


def keep_columns(slide):
    for text in texts_on(slide):
        form = getattr(text, 'CustomShapeGeometry', ())
        if any((part.Name, part.Value) == ('TextPreRotateAngle', -90) for part in form):
            text.CustomShapeGeometry = tuple(part for part in form if part.Name != 'TextPreRotateAngle')
            text.TextWritingMode = TB_RL
        elif form and text.TextWritingMode == TB_RL:
            text.TextVerticalAdjust = BLOCK
        else:
            continue
        keep_in_one_font(text)
