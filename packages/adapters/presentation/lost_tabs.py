"""Tabs that the office forgets as it opens a deck: those of paragraphs without a bullet that say where their first line begins, as most designs do."""

from deck import question
from elements import find


@question
def tabs_of(slide):
    """Where they are, in hundredths of a millimetre, and their kinds, by the letters of their paragraphs."""
    lost = (line for line in slide.iter('a:p') if (look := find(line, 'a:pPr')) is not None and 'indent' in look.attrib)
    lines = ((''.join(letters.text or '' for letters in line.iter('a:t')), [*line.iter('a:tab')]) for line in lost)
    lines = sorted(lines, key=lambda line: len(line[1]))  # Of those with the same letters the widest has the most.
    return {letters: [(int(tab.get('pos')) // 360, tab.get('algn', 'l')) for tab in tabs] for letters, tabs in lines if '\t' in letters and tabs}
