"""Puts tabs where PowerPoint has them."""

from collections import ChainMap
from xml.etree.ElementTree import Element

from elements import find, parse

INCH = 914_400
LONG_LINE = 30  # Letters. Columns are shorter.


def has_tabs(text):
    return text is not None and any('\t' in (letters.text or '') for letters in text.iter('a:t'))


def keep_tabs(text, styles):
    """They are as far apart as the deck says, counted from the edge of the frame. The office would have them an inch apart, counted from where
    the paragraph begins. The closest style comes first."""
    for paragraph in filter(has_tabs, text.iter('a:p')):
        if (look := find(paragraph, 'a:pPr')) is None:
            paragraph.insert(0, look := Element('a:pPr'))
        level = f"a:lvl{int(look.get('lvl', 0)) + 1}pPr"
        looks = [look, *(find(style, level) for style in (find(text, 'a:lstStyle'), *styles))]
        numbers = ChainMap(*(style.attrib for style in looks if style is not None))
        start, distance = int(numbers.get('marL', 0)), int(numbers.get('defTabSz', 0)) or INCH
        next_tab = distance - start % distance
        before, *lines = ''.join(letters.text or '' for letters in paragraph.iter('a:t')).split('\t')
        if not before and len(lines) > 1 and all(len(line) > LONG_LINE for line in lines[:-1]):
            # Somebody has typed them so that all lines begin below each other. The office forgets a tab at the end of a line, and where lines break
            # elsewhere a sentence has holes.
            for letters in paragraph.iter('a:t'):
                letters.text = (letters.text or '').replace('\t', '')
            look.attrib |= {'marL': str(start + next_tab), 'indent': '0'}
        elif find(look, 'a:tabLst') is None:
            places = range(next_tab, 20 * distance, distance)
            tabs = ''.join(f'<a:tab pos="{place}" algn="l"/>' for place in places)
            look.append(parse(f'<a:tabLst>{tabs}</a:tabLst>'))
