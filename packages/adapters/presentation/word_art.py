"""Keeps the letters of texts that are drawn along a line or into a frame. The office would take its own, and black."""

from deck import question
from signs import texts_on


@question
def has_word_art(slide):
    return any(form.get('prst') != 'textNoShape' for form in slide.iter('a:prstTxWarp'))


def keep_letters(slide):
    for text in texts_on(slide):
        if any(part.Name == 'TextPath' for part in getattr(text, 'CustomShapeGeometry', ())):
            text.CharFontName = text.Start.CharFontName
            text.FillColor = max(0, text.Start.CharColor)  # Below that it is black.
