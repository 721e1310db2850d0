"""Tables that the office would show otherwise."""

import re
from copy import deepcopy
from math import ceil, isclose
from textwrap import wrap
from xml.etree.ElementTree import Element

from elements import YES, find, parse, percent
from shapes import narrow
from sizes import first
from tabs import looks_of

WIDTH = 70  # Of a letter of a hundredth of a point: a bit more than half of its height.
NARROW = 50  # Hardly any text has narrower ones.
LINE = 152

# So begin the names of PowerPoint's own styles. Offices know them, and decks need not have them.
OWN_STYLES = '''
    00A15C55 0505E3EF 0660B408 073A0DAA 08FB837D 0E3FDE45 10A1B5D5 125E5076 16D9F66E 17292A2E 18603FDC 1E171933 1FECB4D8 21E4AEA4 22838BEF 284E427A 2A488322
    2D5ABB26 306799F8 327F97BB 35758FB7 37CE84F3 3B4B98B0 3C2FFA5D 46F890A9 5202B0CA 5940675A 5A111915 5C22544A 5DA37D80 5FD0F851 616DA210 638B1855 68D230F3
    69012ECD 69C7853C 69CF1AB2 6E25E649 72833802 74C1A8A3 775DCB02 793D81CF 7DF18680 7E9639D4 85BE263C 8799B23B 8A107856 8EC20E35 8FD4443E 912C8C85 91EBBBCC
    93296810 9D7B26C5 9DCAF9ED AF606853 B301B821 BC89EF96 BDBED569 C083E6E3 C4B1156A D03447BB D113A9D2 D27102A9 D7AC3CCA E269D01E E8034E78 E8B1032C E929F9F4
    EB344D84 EB9631B5 ED083AE6 F2DE63D5 F5AB1C69 FABFCF23
'''.split()
NO_LINES = '{2D5ABB26-0587-4C30-8999-92F81FD0307C}'


def uneven_rows(part, usual_size):
    """PowerPoint makes lines 1.2 times as high as their letters. In tables the office would make them as high as their font asks for: with
    "Calibri" rows came lower, and texts touched the line above. Of lines that are much further apart PowerPoint makes the first one lower:
    these stay as they are."""
    for text in (text for table in part.iter('a:tbl') for text in table.iter('a:txBody')):
        for paragraph in text.iter('a:p'):
            letters = [*paragraph.iter('a:rPr')] or paragraph.iter('a:endParaRPr')
            # Some programs write here what letters without a size have.
            styles = (find(look, 'a:defRPr') for look in looks_of(paragraph, text))
            usual = first((style.get('sz') for style in styles if style is not None), usual_size)
            sizes = {int(look.get('sz', usual)) for look in letters} or {int(usual)}
            spacing = find(paragraph, 'a:pPr', 'a:lnSpc')
            share = 100 if spacing is None else percent(spacing[0].get('val'))
            # Small letters below large ones would stand as far apart as those.
            if len(sizes) == 1 and 50 < share <= 120:
                if (look := find(paragraph, 'a:pPr')) is None:
                    paragraph.insert(0, look := Element('a:pPr'))
                lines = parse(f'<a:lnSpc><a:spcPts val="{round(sizes.pop() * share * 0.012)}"/></a:lnSpc>')
                look[:] = [lines, *(part for part in look if part is not spacing)]
                yield paragraph


def low_first_lines(part, usual_size):
    """Where lines are far apart PowerPoint makes the first one lower than the others. Newer offices would make it as high: last rows left the slide."""
    for cell in part.iter('a:tc'):
        spacing, look = find(cell, 'a:txBody', 'a:p', 'a:pPr', 'a:lnSpc', 'a:spcPct'), find(cell, 'a:tcPr')
        further = 0 if None in (spacing, look) else percent(spacing.get('val')) - 100
        if further > 20:
            letters = next(cell.iter('a:rPr'), look)
            for edge in 'marT', 'marB':
                look.set(edge, str(round(int(look.get(edge, 45_720)) - 0.27 * further * int(letters.get('sz', usual_size)))))
            yield cell


def add_styles(part, named):
    """Newer offices end at a table whose style neither they nor the deck have, as in decks that were put together of others. It is plain."""
    known = {style.get('styleId') for style in part.iter('a:tblStyle')}
    unknown = [name for name in sorted(named - known) if name[1:9] not in OWN_STYLES]
    part.extend(Element('a:tblStyle', styleId=name, styleName='') for name in unknown)
    return len(unknown) > 0


def boxed_cells(part):
    """Newer offices would draw black lines around each cell of a table that names no style."""
    for look in part.iter('a:tblPr'):
        if not getattr(find(look, 'a:tableStyleId'), 'text', None):
            look.append(Element('a:tableStyle', styleId=NO_LINES, styleName=''))
            yield look


def clear_lines(part):
    """Those that one can't see, as in tables of Google Slides. The office would draw them in full strength."""
    for cell in part.iter('a:tcPr'):
        for line in cell:
            colour = find(line, 'a:solidFill')
            if colour is not None and any(percent(share.get('val')) == 0 for share in colour.iter('a:alpha')):
                colour.tag, colour[:] = 'a:noFill', []
                yield line


def mirrored_tables(part):
    """Arabic and Hebrew ones begin at the right. The office would begin all of them at the left."""
    for table in part.iter('a:tbl'):
        look = find(table, 'a:tblPr')
        if look is None or look.attrib.pop('rtl', '0') not in YES:
            continue
        look.attrib |= {'firstCol': look.get('lastCol', '0'), 'lastCol': look.get('firstCol', '0')}
        for row in (*table.iter('a:tblGrid'), *table.iter('a:tr')):
            cells, place = [], 0
            for cell in [cell for cell in row if cell.tag in ('a:gridCol', 'a:tc')]:
                place = place + 1 if cell.get('hMerge') else 0  # What belongs to a wide cell stays behind it.
                cells.insert(place, cell)
            row[:] = [*cells, *(part for part in row if part not in cells)]
        yield table


def dark_corners(part):
    """Many styles say how the last row begins and ends where both that row and an outer column look otherwise. The office would take that for all
    tables: these cells were bold, or black on the blue of their column."""
    for style in part.iter('a:tblStyle'):
        for corner in [cell for cell in style if cell.tag in ('a:swCell', 'a:seCell')]:
            style.remove(corner)
            yield style


def lines_of(text, width):
    """A word stays whole where a line has room for it. Narrow letters take half as much."""
    lines = wrap(text, int(width), break_long_words=False)
    return [part for line in lines for part in ([line] if len(line) - len(re.findall('[Ifijlrt]', line)) / 2 <= width else wrap(line, int(width)))]


def high_headers(part, usual_size):
    """The office makes a row as high as an upright text in it is long: the last rows left the slide. PowerPoint breaks the text into lines."""
    for table in part.iter('a:tbl'):
        heights, widths = ([int(line.get(size)) for line in table.iter(kind)] for kind, size in (('a:tr', 'h'), ('a:gridCol', 'w')))
        for number, row in enumerate(table.iter('a:tr')):
            for cell, width in zip(row.iter('a:tc'), widths):
                look, text, letters = find(cell, 'a:tcPr'), find(cell, 'a:txBody'), [*cell.iter('a:t')]
                if look is None or look.get('vert') not in ('vert', 'vert270') or len(letters) != 1 or next(cell.iter('a:br'), None) is not None:
                    continue
                size = next((int(run.get('sz', usual_size)) for run in cell.iter('a:rPr')), usual_size)
                height, words = sum(heights[number : number + int(cell.get('rowSpan', 1))]), letters[0].text or ''
                # Some programs write low rows, and leave it to the texts to make them higher: a word would come letter by letter.
                is_longer = 4 * size * WIDTH < height < len(words) * size * NARROW
                lines = lines_of(words, height / (size * WIDTH)) if is_longer else []
                # What has no room beside the others would be covered by the next cell.
                if 1 < len(lines) <= ceil(width / size / LINE):
                    paragraph, run = next((paragraph, run) for paragraph in text.iter('a:p') for run in paragraph if letters[0] in run)
                    place, parts = list(paragraph).index(run), []
                    for line in lines:
                        letters[0].text = line
                        parts += Element('a:br'), deepcopy(run)
                        parts[-2].extend(deepcopy(run)[:-1])  # Its letters are as high.
                    paragraph[place : place + 1] = parts[1:]
                    look.attrib |= {'marL': '0', 'marR': '0'}  # The office has these above and below.
                    yield cell


def upright_cells(part):
    """Asian letters stand below each other in them. The office would put those of one font over those of another."""
    for cell in part.iter('a:tc'):
        look = find(cell, 'a:tcPr')
        for letters in cell.iter('a:rPr') if look is not None and look.get('vert') == 'vert' else ():
            letters[:] = [*(part for part in letters if part.tag != 'a:ea'), Element('a:ea', typeface='Noto Sans CJK JP')]
            yield letters


def high_corners(part):
    """A cell that takes the first rows together may fill them all. The office would forget the first one, and make the last one higher by that."""
    for row in (find(table, 'a:tr') for table in part.iter('a:tbl')):
        for look in (find(cell, 'a:tcPr') for cell in row.iter('a:tc') if int(cell.get('rowSpan', 1)) > 1):
            if look.get('vert', 'horz') == 'horz':
                edges = {'ctr': ['marT', 'marB'], 'b': ['marT']}.get(look.get('anchor'), ['marB'])
                look.attrib |= {edge: str(int(look.get(edge, 45_720)) - int(row.get('h')) // len(edges)) for edge in edges}
                yield look


def picture_behind(table):
    """PowerPoint's own one of a table with formulas, and its frame, which is a little larger. Their cells are windows on it."""
    widths, heights = ([int(line.get(size)) for line in table.iter(kind)] for kind, size in (('a:gridCol', 'w'), ('a:tr', 'h')))
    for row, cells in enumerate(table.iter('a:tr')):
        for column, cell in enumerate(cells):
            picture = find(cell, 'a:tcPr', 'a:blipFill')
            window = find(picture, 'a:stretch', 'a:fillRect')
            if window is not None and window.attrib:
                frame = deepcopy(find(table, 'p:xfrm'))
                place, size = find(frame, 'a:off'), find(frame, 'a:ext')
                for start, length, lines, first, span in ('x', 'cx', widths, column, 'gridSpan'), ('y', 'cy', heights, row, 'rowSpan'):
                    place.set(start, str(int(place.get(start)) + sum(lines[:first])))
                    size.set(length, str(sum(lines[first : first + int(cell.get(span, 1))])))
                narrow(frame, {side: percent(window.get(side, '0')) / 100 for side in 'ltrb'})
                if isclose(int(size.get('cx')), sum(widths), rel_tol=0.02):
                    return picture, frame
    return None


def tables_within_cells(part):
    """The office would squeeze the picture of the whole table into each cell with a formula. It takes the place of the table. Only what is for programs
    that don't know formulas has such cells: in other tables a picture is there to be seen behind its cell."""
    for table in [table for version in part.iter('mc:Fallback') for table in version.iter('p:graphicFrame')]:
        if (behind := picture_behind(table)) is not None:
            (picture, frame), names, look = behind, find(table, 'p:nvGraphicFramePr'), Element('p:spPr')
            look[:] = [frame, Element('a:prstGeom', prst='rect')]
            names.tag, find(names, 'p:cNvGraphicFramePr').tag = 'p:nvPicPr', 'p:cNvPicPr'
            picture.tag, frame.tag, find(picture, 'a:stretch', 'a:fillRect').attrib = 'p:blipFill', 'a:xfrm', {}
            table.tag, table[:] = 'p:pic', [names, picture, look]
            yield table
