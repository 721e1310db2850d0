"""Signs among letters: most fonts lack "✔" or "☎", and emoji have colours of their own."""

import itertools
import pathlib
import re

import uno
from com.sun.star.awt import Size

from deck import question
from steering import create, folder, values
from symbols import EMOJI, SIGN


@question
def may_have_signs(slide):
    text = ''.join(letters.text or '' for letters in slide.iter('a:t'))
    has_diagram = any(frame.get('uri', '').endswith('/diagram') for frame in slide.iter('a:graphicData'))
    return has_diagram or '・' in text or bool(EMOJI.search(text))  # What diagrams say stands elsewhere.


def texts_of(shape):
    if shape.supportsService('com.sun.star.drawing.GroupShape'):
        return [text for index in range(shape.Count) for text in texts_of(shape.getByIndex(index))]
    if shape.ShapeType.endswith('.TableShape'):  # Tables don't say so among their services.
        table = shape.Model
        return [table.getCellByPosition(*cell) for cell in itertools.product(range(table.Columns.Count), range(table.Rows.Count))]
    return [shape] if getattr(shape, 'String', '') else []


def texts_on(slide):
    return [text for number in range(slide.Count) for text in texts_of(slide.getByIndex(number))]


def places_of(signs, slides):
    for text in (text for slide in slides for text in texts_on(slide)):
        letters = text.String
        for sign in re.finditer(signs, letters):
            place = text.createTextCursor()
            place.gotoStart(False)
            place.goRight(len(letters[: sign.start()].encode('utf-16-le')) // 2, False)
            place.goRight(1, True)
            yield place


def set_in(font, place):
    place.setPropertyValues(('CharFontName', 'CharFontNameAsian', 'CharFontNameComplex'), (font,) * 3)


def keep_dots(slides):
    """Japanese words have a wide one between them. Where a deck names no font for them the office would take the narrow one of its Chinese font."""
    for place in places_of('・', slides):
        if place.CharFontNameAsian == 'Noto Sans CJK SC':
            set_in('Noto Sans CJK JP', place)


def keep_signs(slides):
    """Those of old decks, which have no XML where this could be mended before: the office would take emoji for "✔", and leave a hole in a PDF."""
    for place in places_of(SIGN, slides):
        set_in('DejaVu Sans', place)


def keep_emoji(deck, slides):
    """The office leaves a hole in a PDF where a letter has colours of its own. Its pictures have them: they take the place of such slides."""
    keep_dots(slides)
    for slide in slides:
        if not any(EMOJI.search(text.String) for text in texts_on(slide)):
            continue
        scale = min(1920 / slide.Width, 1080 / slide.Height)
        size = values(PixelWidth=round(slide.Width * scale), PixelHeight=round(slide.Height * scale))
        picture = pathlib.Path(folder, 'slide.png').as_uri()
        painter = create('com.sun.star.drawing.GraphicExportFilter')
        painter.setSourceDocument(slide)
        painter.filter(values(MediaType='image/png', URL=picture, FilterData=uno.Any('[]com.sun.star.beans.PropertyValue', size)))
        for shape in [slide.getByIndex(number) for number in range(slide.Count)]:
            slide.remove(shape)
        whole = deck.createInstance('com.sun.star.drawing.GraphicObjectShape')
        slide.add(whole)
        whole.Graphic = create('com.sun.star.graphic.GraphicProvider').queryGraphic(values(URL=picture))
        whole.setSize(Size(slide.Width, slide.Height))
