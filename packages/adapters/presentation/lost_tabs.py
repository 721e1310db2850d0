"""Tabs that the office forgets as it opens a deck: those of paragraphs without a bullet that say where their first line begins, as most designs do."""

from com.sun.star.style import TabStop
from com.sun.star.style.TabAlign import CENTER, DECIMAL, LEFT, RIGHT

from deck import question
from signs import texts_on

SIDES = {'l': LEFT, 'ctr': CENTER, 'r': RIGHT, 'dec': DECIMAL}


@question
def tabs_of(slide):
    """By the letters of their paragraphs."""
    lines = ((''.join(letters.text or '' for letters in line.iter('a:t')), [*line.iter('a:tab')]) for line in slide.iter('a:p'))
    return {letters: tabs for letters, tabs in lines if '\t' in letters and tabs}


def keep_lost_tabs(slide, tabs):
    for text in texts_on(slide):
        for line in text if '\t' in text.String else ():
            if places := tabs.get(line.String.replace('\n', '')):
                line.ParaTabStops = tuple(TabStop(int(tab.get('pos')) // 360, SIDES[tab.get('algn', 'l')], ',', ' ') for tab in places)
