"""Keeps the letters of texts that are drawn along a line or into a frame. The office would take its own, and black."""

from com.sun.star.drawing.LineStyle import SOLID

from deck import question
from signs import texts_on

WHITE = 0xFFFFFF


@question
def has_word_art(slide):
    return any(form.get('prst') != 'textNoShape' for form in slide.iter('a:prstTxWarp'))


def keep_letters(slide):
    for text in texts_on(slide):
        if any(part.Name == 'TextPath' for part in getattr(text, 'CustomShapeGeometry', ())):
            letters = text.Start
            colour = max(0, letters.CharColor)  # Below that it is black.
            text.CharFontName = letters.CharFontName
            text.FillColor = colour
            if letters.CharContoured:  # White ones with an outline: the office knows only the colour of that.
                text.setPropertyValues(('FillColor', 'LineColor', 'LineStyle', 'LineWidth'), (WHITE, colour, SOLID, 25))
