"""Puts tabs where PowerPoint has them."""

import re
from collections import ChainMap
from contextlib import suppress
from xml.etree.ElementTree import Element

from elements import find, parse

INCH = 914_400
ANY_ROOM = 20 * INCH
EDGES = 'lIns', 'tIns', 'rIns', 'bIns'
LONG_LINE = 30  # Letters. Columns are shorter.
BULLETS = 'a:buNone', 'a:buChar', 'a:buAutoNum', 'a:buBlip'


def has_tabs(text):
    return text is not None and any('\t' in (letters.text or '') for letters in text.iter('a:t'))


def is_indented(text):
    """Whether somebody has typed tabs so that all lines of a sentence begin below each other."""
    before, *lines = text.split('\t')
    if before or len(lines) < 2 or any(len(line) <= LONG_LINE for line in lines[:-1]):
        return False
    return len(lines[-1]) > LONG_LINE or lines[-1].strip()[:1].islower()  # Else it is a number, or a name, in a column of its own.


def looks_of(paragraph, text, styles=()):
    """What it says of itself, and what its text and the styles say of its level. The closest comes first."""
    own = find(paragraph, 'a:pPr')
    level = 'a:lvl1pPr' if own is None else f"a:lvl{int(own.get('lvl', 0)) + 1}pPr"
    return [look for look in (own, *(find(style, level) for style in (find(text, 'a:lstStyle'), *styles))) if look is not None]


def room_in(shape):
    """How far its tabs may lead. Lines that never break may leave it, and others reach as far beyond it as its edges are negative. Each further place
    takes the office time, and large decks have thousands of lines."""
    size, frame = find(shape, 'p:spPr', 'a:xfrm', 'a:ext'), find(shape, 'p:txBody', 'a:bodyPr')
    if None in (size, frame) or frame.get('wrap') == 'none':
        return ANY_ROOM
    with suppress(ValueError):  # Some write "-0.1in".
        beyond = sum(-int(frame.get(edge)) for edge in EDGES if frame.get(edge, '').startswith('-'))
        return beyond + max(int(float(size.get(side, ANY_ROOM))) for side in ('cx', 'cy'))
    return ANY_ROOM


def keep_tabs(text, styles, office_version, room=ANY_ROOM):
    """They are counted from the edge of the frame, and where the deck names no places they are as far apart as it says. The office counts them
    from where the paragraph begins, newer ones only where it has no bullet. The closest style comes first."""
    for paragraph in filter(has_tabs, text.iter('a:p')):
        if (look := find(paragraph, 'a:pPr')) is None:
            paragraph.insert(0, look := Element('a:pPr'))
        looks = looks_of(paragraph, text, styles)
        numbers = ChainMap(*(style.attrib for style in looks))
        start, distance = int(numbers.get('marL', 0)), int(numbers.get('defTabSz', 0)) or INCH
        bullet = next((part.tag for style in looks for part in style if part.tag in BULLETS), 'a:buNone')
        if is_indented(''.join(letters.text or '' for letters in paragraph.iter('a:t'))):
            # The office forgets a tab at the end of a line, and where lines break elsewhere a sentence has holes.
            begins = True
            for part in paragraph:
                begins |= part.tag == 'a:br'
                for letters in part.iter('a:t'):
                    line = re.sub(r'\s*\t\s*', ' ', letters.text or '')
                    letters.text, begins = line.lstrip() if begins else line, False
            further = distance - start % distance
            indent = 0 if bullet == 'a:buNone' else int(numbers.get('indent', 0)) - further  # Bullets stay in their column.
            look.attrib |= {'marL': str(start + further), 'indent': str(indent)}
            continue
        if bullet == 'a:buNone' and 'indent' in numbers:
            look.set('indent', numbers['indent'])  # The office forgets the tabs of such paragraphs, and they are looked for by this.
        edge = 0 if office_version >= 24 and bullet != 'a:buNone' else start
        named = next((tabs for style in looks if (tabs := find(style, 'a:tabLst')) is not None), ())
        places = {int(tab.get('pos')): tab.get('algn', 'l') for tab in named}
        usual = range(distance, room + 2 * distance, distance)[:40]
        places |= {place: 'l' for place in usual if place > max(start, *places, 0)}
        if int(numbers.get('indent', 0)) < 0:
            places = {start: 'l'} | places  # There the other lines begin, as behind a number that somebody has typed.
        tabs = ''.join(f'<a:tab pos="{place - edge}" algn="{side}"/>' for place, side in places.items() if place >= start)
        look[:] = [*(part for part in look if part.tag != 'a:tabLst'), parse(f'<a:tabLst>{tabs}</a:tabLst>')]
