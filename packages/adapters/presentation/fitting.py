"""Makes letters narrower where a text comes higher than it was, frames as high as they were, and puts tabs back in their places.

The office runs this file itself: it looks at a shape in a hundredth of the time that anybody else takes."""

import json
from collections import Counter, defaultdict
from functools import lru_cache

import unohelper
from com.sun.star.style import TabStop
from com.sun.star.style.TabAlign import CENTER, DECIMAL, LEFT, RIGHT
from com.sun.star.task import XJob

NARROWEST = 75  # In hundredths of their usual width.
SIDES = {'l': LEFT, 'ctr': CENTER, 'r': RIGHT, 'dec': DECIMAL}
ABOVE = {'CENTER': 0.5, 'BOTTOM': 1}  # How much of the room that a text leaves.
FEW, SMALL_SHARE = 3, 0.15  # Of all texts in a font. They may have reasons of their own, as a line in another language.


def shapes_on(page):
    for shape in page:
        yield shape
        if shape.ShapeType == 'com.sun.star.drawing.GroupShape':
            yield from shapes_on(shape)


def texts_on(page):
    for shape in shapes_on(page):
        if shape.ShapeType.endswith('.TableShape'):
            table = shape.Model
            yield from (table.getCellByPosition(column, row) for column in range(table.Columns.Count) for row in range(table.Rows.Count))
        elif getattr(shape, 'String', ''):
            yield shape


@lru_cache(maxsize=None)
def tab_at(place, side):
    return TabStop(place, SIDES[side], ',', ' ')


def set_tabs(page, tabs):
    for text in texts_on(page):
        for line in text if '\t' in text.String else ():
            if places := tabs.get(line.String.replace('\n', '')):
                line.ParaTabStops = tuple(tab_at(*tab) for tab in places)


def fit(text, height, line, widths):
    """What was right for other texts in the same font comes first: all of them look alike, and a large deck takes no longer."""

    def lines_more(width):
        text.CharScaleWidth = width
        return round((text.Size.Height - height) / line)

    known = next((width for width in widths if lines_more(width) == 0), None)
    if known is None and lines_more(NARROWEST) > 0:
        text.CharScaleWidth = 100  # That has other reasons.
    else:
        widths[known or next(width for width in range(99, 0, -1) if lines_more(width) <= 0)] += 1


def make_alike(pages, widths):
    """Where many texts in a font were too wide all others are, too, also those whose frames tell nothing."""
    others = defaultdict(list)
    for page in pages:
        for text in shapes_on(page):
            if getattr(text, 'CharScaleWidth', 0) == 100 and text.String and (font := text.Start.CharFontName) in widths:
                others[font].append(text)
    for font, same in others.items():
        found = sorted(widths[font].elements())
        if len(found) <= SMALL_SHARE * (len(found) + len(same)):
            same.clear()
        while same:
            text = same.pop()
            height, text.CharScaleWidth = text.Size.Height, found[(len(found) - 1) // 2]
            if text.Size.Height < height:  # It had as many lines as it should.
                text.CharScaleWidth = 100


def framed_texts(page, frames):
    names, sizes = {name for name, *_ in frames}, defaultdict(list)
    for name, letters, *size in frames:
        sizes[name, letters].append(size)  # Copies have the same ones, and follow each other as in the deck.
    for text in shapes_on(page):
        if (name := text.Name) in names and (same := sizes[name, ''.join(getattr(text, 'String', '').split())]):
            yield text, *same.pop(0)


def are_fitted(texts):
    """Programs that make decks say so of frames that they have never measured. Most of those are too large, and hardly one is right."""
    lines_more = [(own - height) / line for _, height, line, own in texts]
    return sum(more < -0.5 for more in lines_more) <= sum(abs(more) < 0.2 for more in lines_more)


def make_higher(text, height):
    """Programs that make decks have frames that are higher than their texts, and PowerPoint leaves them so. The office has made them lower towards the
    side where the text stands."""
    share, frame = height / text.Size.Height, text.Transformation
    above = ABOVE.get(text.TextVerticalAdjust.value, 0) * (share - 1)
    for name in ('Line1', 'Line2'):
        line = getattr(frame, name)
        line.Column3 -= above * line.Column2
        line.Column2 *= share
        setattr(frame, name, line)
    text.TextAutoGrowHeight, text.Transformation = False, frame


def fit_all(pages, slides, are_unmeasured):
    texts = [text for number, _, frames in slides for text in framed_texts(pages[number], frames)]
    for number, tabs, _ in slides:
        if tabs:
            set_tabs(pages[number], tabs)
    for text, *_ in texts if are_unmeasured else ():
        text.CharScaleWidth = 100  # They are measured as soon as something about them changes.
    texts = [(text, height, line, text.Size.Height) for text, height, line in texts]
    has_fitted = are_fitted(texts)
    # Each shape that is held hears of every change: with thousands of them that took longer than the changes.
    texts = [(text, height, line, own) for text, height, line, own in texts if not height - line / 5 <= own <= height + line / 2]
    if has_fitted:
        fit_texts(pages, texts)
    for text, height, line, _ in texts:
        if 0 < text.Size.Height < height - line / 5:
            make_higher(text, height)


def fit_texts(pages, texts):
    widths = defaultdict(Counter)  # Of texts that were too wide, by font.
    for text, height, line, own in texts:
        if own > height + line / 2:
            fit(text, height, line, widths[text.Start.CharFontName])
    if many := {font: found for font, found in widths.items() if sum(found.values()) >= FEW}:
        make_alike(pages, many)


class Fitter(unohelper.Base, XJob):
    def execute(self, given):
        deck, slides, are_unmeasured = (value.Value for value in given)
        deck.lockControllers()  # Otherwise each slide hears of each change: with two thousand that took minutes.
        try:
            fit_all(deck.DrawPages, json.loads(slides), are_unmeasured)
        finally:
            deck.unlockControllers()


def getComponentFactory(*_):
    """The office asks for it by this name."""
    return Fitter()
