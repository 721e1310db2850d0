"""Keeps texts as high as PowerPoint has made them, whatever letters take the place of those that a deck names."""

import json
import pathlib

from com.sun.star.beans import NamedValue

from deck import question
from elements import find
from lost_tabs import tabs_of
from steering import among_windows, create

UNIT = 360  # The office counts in hundredths of a millimetre.


def frames_in(shapes, scale=1 / UNIT):
    """Those that PowerPoint has made as high as their texts: the name, the letters, and how high all of them and a line are."""
    for shape in shapes:
        if shape.tag == 'p:grpSp':
            outer, inner = (find(shape, 'p:grpSpPr', 'a:xfrm', size) for size in ('a:ext', 'a:chExt'))
            is_scaled = None not in (outer, inner) and int(inner.get('cy')) > 0
            yield from frames_in(shape, scale * int(outer.get('cy')) / int(inner.get('cy')) if is_scaled else scale)
        frame, size = find(shape, 'p:txBody', 'a:bodyPr'), find(shape, 'p:spPr', 'a:xfrm', 'a:ext')
        if None in (size, find(frame, 'a:spAutoFit')) or (frame.get('wrap', 'square'), frame.get('vert', 'horz')) != ('square', 'horz'):
            continue
        if letters := ''.join(''.join(text.text or '' for text in shape.iter('a:t')).split()):
            smallest = min((int(look.get('sz')) for look in shape.iter('a:rPr') if look.get('sz')), default=1800)
            yield find(shape, 'p:nvSpPr', 'p:cNvPr').get('name'), letters, int(size.get('cy')) * scale, 1.2 * 127 * smallest / UNIT


@question
def fitted_frames(slide):
    shapes = find(slide, 'p:cSld', 'p:spTree')
    return [] if shapes is None else [*frames_in(shapes)]


def keep_heights(opened, deck):
    """Lines also break by their tabs: those that the office has forgotten come back first."""
    slides = [(number, slide[tabs_of], [] if deck.is_own else slide[fitted_frames]) for number, slide in enumerate(deck.slides)]
    if slides := [(number, tabs, frames) for number, tabs, frames in slides if tabs or frames]:
        fitter = create('com.sun.star.loader.Python').activate('', '', pathlib.Path(__file__).with_name('fitting.py').as_uri(), None)
        # Older offices measure all texts as they open a deck.
        given = {'deck': opened, 'slides': json.dumps(slides), 'are unmeasured': deck.office_version >= 24}
        # Each look at a shape from any other thread would wake that one.
        among_windows(fitter.execute, tuple(NamedValue(*value) for value in given.items()))
