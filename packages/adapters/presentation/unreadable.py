"""What the office can't read in a deck, and the next best that it can.

Each function knows one fault. It gets a slide, layout, master, diagram or chart, mends it, and yields the elements that it has changed."""

import re
from contextlib import suppress
from functools import partial
from math import isclose
from xml.etree.ElementTree import Element

from elements import find, parse


def signs(first, last):
    """Decks name them in two ways."""
    return {chr(page + code) for page in (0, 0xF000) for code in range(first, last + 1)}


# Of fonts that the system lacks: what nothing there takes the place of, and what is closest to it.
LACKING = {
    'Wingdings': (signs(0xA7, 0xA7), '▪'),  # Something does, but stands too high.
    'Wingdings 2': (signs(0x84, 0x96), '•'),
    'Wingdings 3': (signs(0x80, 0xC4), '►'),
}

INCH = 914_400


def percent(share):
    """Decks write "92500" or "92.5%"."""
    return float(share[:-1]) if share.endswith('%') else int(share) / 1000


def paragraphs(part):
    """How they look, and those of each level of a style."""
    for level in ('a:pPr', *(f'a:lvl{number}pPr' for number in range(1, 10))):
        yield from part.iter(level)


def bullets(part):
    """Each behind what it belongs to."""
    for paragraph in paragraphs(part):
        if (bullet := find(paragraph, 'a:buChar')) is not None:
            yield paragraph, bullet


def boxes_for_bullets(part):
    """"Frame", "Wisp" and others take theirs from fonts that the system lacks."""
    for paragraph, bullet in bullets(part):
        font = find(paragraph, 'a:buFont')
        lacking, closest = LACKING.get('' if font is None else font.get('typeface'), ((), ''))
        if bullet.get('char') in lacking:
            font.attrib = {'typeface': 'Arial'}
            bullet.set('char', closest)
            yield paragraph


def boxes_for_hyphens(part):
    """A bullet that somebody has typed has the letters of its text. The office looks for it in the font of the theme's own bullets."""
    for paragraph, _ in bullets(part):
        if (letters := find(paragraph, 'a:buFontTx')) is not None:
            letters.tag, letters.attrib = 'a:buFont', {'typeface': 'Arial'}
            yield paragraph


def boxes_for_arrows(part):
    """PowerPoint makes an arrow of "-->" that only "Wingdings" has. Between Asian letters nothing takes its place."""
    for run in part.iter('a:r'):
        font, text = find(run, 'a:rPr', 'a:sym'), find(run, 'a:t')
        if None not in (font, text) and font.get('typeface') == 'Wingdings' and '\uF0E0' in (text.text or ''):
            text.text = text.text.replace('\uF0E0', '→')
            yield run


def distant_tabs(part):
    """The office has them an inch apart, whatever the deck says: footers broke in two."""
    for paragraph in paragraphs(part):
        distance = int(paragraph.get('defTabSz', INCH))
        if distance not in (0, INCH) and find(paragraph, 'a:tabLst') is None:
            tabs = ''.join(f'<a:tab pos="{distance * number}" algn="l"/>' for number in range(1, 21))
            paragraph.append(parse(f'<a:tabLst>{tabs}</a:tabLst>'))
            yield paragraph


def lost_spaces(part):
    """Decks from Google Slides have one above the first paragraph, too: texts stood too high."""
    for text in part.iter('p:txBody'):
        frame, space = find(text, 'a:bodyPr'), find(text, 'a:p', 'a:pPr', 'a:spcBef', 'a:spcPts')
        if space is not None and space.get('val') != '0' and frame.get('spcFirstLastPara') == '1':
            frame.set('tIns', str(int(frame.get('tIns', 45_720)) + int(space.get('val')) * 127))
            yield text


def high_capitals(part):
    """Small ones, as "Mesh" has them, would come as high as the first of each word: lines broke anew."""
    for kind in ('a:defRPr', 'a:rPr'):
        for letters in part.iter(kind):
            if letters.get('cap') == 'small' and letters.get('sz'):
                letters.set('sz', str(int(letters.get('sz')) * 4 // 5))
                yield letters


def black_letters(part):
    """Those whose style has a gradient, even one of a single colour, as in Microsoft's own templates."""
    for style in part.iter('a:defRPr'):
        gradient, colour = find(style, 'a:gradFill'), find(style, 'a:gradFill', 'a:gsLst', 'a:gs')
        if colour is not None:
            gradient.tag, gradient.attrib, gradient[:] = 'a:solidFill', {}, colour[:]
            yield style


def grey_pictures(part):
    """Those with a gradient over them, like the wave of "Concourse": it stands for both."""
    for shape in part.iter('p:spPr'):
        picture, gradient = find(shape, 'a:blipFill'), find(shape, 'a:effectLst', 'a:fillOverlay')
        if None not in (picture, gradient):
            shape[list(shape).index(picture)] = gradient[0]
            find(shape, 'a:effectLst').remove(gradient)
            yield shape


def dark_pictures(part):
    """Those that fill shapes and were washed out, like the wall of "Badge": black titles could not be read on them. Two colours do the same."""
    for shape in part.iter('p:spPr'):
        look = find(shape, 'a:blipFill', 'a:blip', 'a:lum')
        if look is not None and (look.get('bright'), look.get('contrast')) == ('70000', '-70000'):
            look.tag, look.attrib = 'a:duotone', {}
            look[:] = Element('a:srgbClr', val='CBCBCB'), Element('a:srgbClr', val='FFFFFF')
            yield shape


def squeezed_pictures(part):
    """PowerPoint cuts them to the shapes that its designs have for them, and may take in a hair too much at one side. Then the office would
    squeeze the whole picture into the shape."""
    for cut in part.iter('a:srcRect'):
        for side in [side for side, place in cut.items() if -1 < percent(place) < 0]:
            del cut.attrib[side]
            yield cut


def hidden_areas(part):
    """Of areas that aren't stacked the office draws the first one last: it would cover all lower ones. Those on another scale stay there: their
    numbers would read wrong."""
    charts = [chart for chart in part.iter('c:areaChart') if find(chart, 'c:grouping').get('val') == 'standard']
    scales = {find(axis, 'c:axId').get('val'): find(axis, 'c:scaling', 'c:max') for axis in part.iter('c:valAx')}
    ends = [scales[axis.get('val')] for chart in charts for axis in chart if axis.tag == 'c:axId' and axis.get('val') in scales]
    is_one_scale = None not in ends and all(isclose(float(end.get('val')), float(ends[0].get('val')), rel_tol=0.1) for end in ends)
    for end in ends if is_one_scale else ():
        end.set('val', ends[0].get('val'))
    for together in [charts] if is_one_scale else [[chart] for chart in charts]:
        places = [(chart, place) for chart in together for place, area in enumerate(chart) if area.tag == 'c:ser']
        areas = [chart[place] for chart, place in places]
        for (chart, place), area in zip(places, reversed(areas)) if len(areas) > 1 else ():
            chart[place] = area
            yield area


def moving_arrows(part):
    """One that ties two shapes together would leave and meet them elsewhere, and one that is bent or curved go other ways, through what is
    written there. Shapes stay as they are drawn."""
    for arrow in list(part.iter('p:cxnSp')):
        ties, form = find(arrow, 'p:nvCxnSpPr', 'p:cNvCxnSpPr'), find(arrow, 'p:spPr', 'a:prstGeom')
        kind = '' if form is None else form.get('prst', '')
        # A level line would lean a little: thin ones would be paler at one end.
        if (ties is not None and len(ties)) or kind not in ('line', 'straightConnector1'):
            arrow.tag = 'p:sp'
            yield arrow


def is_rectangle(outline):
    return all(len({point.get(side) for point in outline.iter('a:pt')}) == 2 for side in 'xy')


def upright_pictures(part):
    """What fills a turned shape, as all pictures of Canva do, would not turn with it. Pictures do."""
    corners = ['a:moveTo', *['a:lnTo'] * 4, 'a:close']
    for shape in part.iter('p:sp'):
        names, look = find(shape, 'p:nvSpPr'), find(shape, 'p:spPr')
        frame, picture, outline = find(look, 'a:xfrm'), find(look, 'a:blipFill'), find(look, 'a:custGeom', 'a:pathLst', 'a:path')
        is_turned = None not in (frame, picture, outline) and frame.get('rot') and not picture.attrib
        if is_turned and [step.tag for step in outline] == corners and is_rectangle(outline) and next(shape.iter('a:t'), None) is None:
            look[:] = [frame, Element('a:prstGeom', prst='rect'), *(part for part in look if part.tag == 'a:ln')]
            names.tag, find(names, 'p:cNvSpPr').tag, picture.tag = 'p:nvPicPr', 'p:cNvPicPr', 'p:blipFill'
            shape.tag, shape[:] = 'p:pic', [names, picture, look]
            yield shape


def missing_formulas(part):
    """PowerPoint's own picture of such a text follows it. The space that is written on it would get the bullet of a list."""
    for either in part.iter('mc:AlternateContent'):
        text, picture = find(either, 'mc:Choice'), find(either, 'mc:Fallback')
        if None not in (text, picture) and len(picture) and next(text.iter('a14:m'), None) is not None:
            either.remove(text)
            for space in picture.iter('a:p'):
                space.insert(0, parse('<a:pPr><a:buNone/></a:pPr>'))
            # Where paragraphs come one after another, the picture comes with the first one.
            pictures = {names.get('id') for names in picture.iter('p:cNvPr')}
            for target in part.iter('p:spTgt'):
                first = find(target, 'p:txEl', 'p:pRg')
                if target.get('spid') in pictures and first is not None and first.get('st') == '0':
                    target[:] = []
            yield either


def picture_behind(table):
    """PowerPoint's own one of a table with formulas. Their cells are windows on it."""
    size = find(table, 'p:xfrm', 'a:ext')
    for row in table.iter('a:tr'):
        for column, cell in zip(table.iter('a:gridCol'), row):
            picture = find(cell, 'a:tcPr', 'a:blipFill')
            window = find(picture, 'a:stretch', 'a:fillRect')
            if window is not None and window.attrib:
                left, top, right, bottom = (int(window.get(side, 0)) / -100_000 for side in 'ltrb')
                width, height = int(column.get('w')) * (left + 1 + right), int(row.get('h')) * (top + 1 + bottom)
                if isclose(width, int(size.get('cx')), rel_tol=0.02) and isclose(height, int(size.get('cy')), rel_tol=0.02):
                    return picture
    return None


def tables_within_cells(part):
    """The office would squeeze the picture of the whole table into each cell with a formula. It takes the place of the table."""
    for table in list(part.iter('p:graphicFrame')):
        if (picture := picture_behind(table)) is not None:
            names, frame, look = find(table, 'p:nvGraphicFramePr'), find(table, 'p:xfrm'), Element('p:spPr')
            look[:] = [frame, Element('a:prstGeom', prst='rect')]
            names.tag, find(names, 'p:cNvGraphicFramePr').tag = 'p:nvPicPr', 'p:cNvPicPr'
            picture.tag, frame.tag, find(picture, 'a:stretch', 'a:fillRect').attrib = 'p:blipFill', 'a:xfrm', {}
            table.tag, table[:] = 'p:pic', [names, picture, look]
            yield table


def uneven_rows(part, usual_size):
    """PowerPoint makes lines 1.2 times as high as their letters. In tables the office would make them as high as their font asks for: with
    "Calibri" rows came lower, and texts touched the line above. Of lines that are much further apart PowerPoint makes the first one lower:
    these stay as they are."""
    for paragraph in (paragraph for table in part.iter('a:tbl') for paragraph in table.iter('a:p')):
        letters = [*paragraph.iter('a:rPr')] or paragraph.iter('a:endParaRPr')
        size = max((int(look.get('sz', usual_size)) for look in letters), default=usual_size)
        spacing = find(paragraph, 'a:pPr', 'a:lnSpc')
        share = 100 if spacing is None else percent(spacing[0].get('val'))
        if 50 < share <= 120:
            if (look := find(paragraph, 'a:pPr')) is None:
                paragraph.insert(0, look := Element('a:pPr'))
            lines = parse(f'<a:lnSpc><a:spcPts val="{round(size * share * 0.012)}"/></a:lnSpc>')
            look[:] = [lines, *(part for part in look if part is not spacing)]
            yield paragraph


def unwanted_shadows(part):
    """Those that were taken from a shape would come back from its style."""
    for kind in ('p:sp', 'p:cxnSp', 'p:pic'):
        for shape in part.iter(kind):
            effects, style = find(shape, 'p:spPr', 'a:effectLst'), find(shape, 'p:style', 'a:effectRef')
            if None not in (effects, style) and len(effects) == 0 and style.get('idx') != '0':
                style.set('idx', '0')
                yield shape


def texts_over_each_other(part):
    """What a slice of a diagram says would stand in the middle of the whole circle, and what a shape says that was turned round beside a
    picture would begin under that. It gets a frame of its own."""
    for shapes in part.iter('dsp:spTree'):
        for place, shape in reversed(list(enumerate(shapes))):
            form, frame = find(shape, 'dsp:spPr', 'a:prstGeom'), find(shape, 'dsp:txXfrm')
            if None in (form, frame) or form.get('prst') != 'pie' and frame.get('rot') != '10800000':
                continue
            frame.tag, frame.attrib = 'a:xfrm', {}
            look = parse('<dsp:spPr><a:prstGeom prst="rect"/><a:noFill/><a:ln><a:noFill/></a:ln></dsp:spPr>')
            look.insert(0, frame)
            text = Element('dsp:sp', shape.attrib)
            text.extend(look if child.tag == 'dsp:spPr' else child for child in shape if child is not frame)
            shape[:] = [child for child in shape if child.tag != 'dsp:txBody' and child is not frame]
            shapes.insert(place + 1, text)
            yield shape


def thick_rings(part):
    """The hole of a ring chart would take half its width, whatever the deck says, and a number there would not fit. Rings that nobody sees widen it."""
    if any(next(part.iter(name), None) is not None for name in ('c:title', 'c:legend')):
        return  # These would tell of them.
    for rings in part.iter('c:doughnutChart'):
        series, hole = [ring for ring in rings if ring.tag == 'c:ser'], find(rings, 'c:holeSize')
        if hole is None or len(series) != 1:
            continue
        numbers = find(series[0], 'c:val')
        clear = '<c:spPr><a:noFill/><a:ln><a:noFill/></a:ln></c:spPr>'
        slices = range(int(next(numbers.iter('c:ptCount')).get('val')))
        looks = ''.join(f'<c:dPt><c:idx val="{number}"/>{clear}</c:dPt>' for number in slices)
        unseen = parse(f'<c:ser>{looks}<c:dLbls><c:delete val="1"/></c:dLbls></c:ser>')
        unseen.append(numbers)
        place = list(rings).index(series[0])
        rings[place:place] = [unseen] * (round(100 / (100 - int(hole.get('val')))) - 2)
        yield rings


def colourless_links(part):
    """Where nobody can follow them they become text, which keeps its colour."""
    for letters in part.iter('a:rPr'):
        link = find(letters, 'a:hlinkClick')
        if link is None:
            continue
        letters.remove(link)
        letters.attrib.setdefault('u', 'sng')
        # One that says more of itself has the colour of its text.
        if len(link) == 0:
            letters[:] = [part for part in letters if part.tag != 'a:solidFill']
            letters.insert(0, parse('<a:solidFill><a:schemeClr val="hlink"/></a:solidFill>'))
        yield letters


FAULTS = (
    boxes_for_bullets,
    boxes_for_hyphens,
    boxes_for_arrows,
    distant_tabs,
    lost_spaces,
    high_capitals,
    black_letters,
    grey_pictures,
    dark_pictures,
    squeezed_pictures,
    hidden_areas,
    moving_arrows,
    upright_pictures,
    missing_formulas,
    tables_within_cells,
    unwanted_shadows,
    texts_over_each_other,
    thick_rings,
)


def mend(part, with_links, usual_size=1800):
    """Whether there was something to mend. The size is that of letters that have none of their own."""
    mended = 0
    for fault in (partial(uneven_rows, usual_size=usual_size), *FAULTS, *(() if with_links else (colourless_links,))):
        with suppress(Exception):  # What one of them doesn't understand is left as it is, and the others go on.
            for _ in fault(part):
                mended += 1
    return mended > 0


def first_picture(gif):
    """A moving picture would stand on white in a PDF, also where it is clear."""
    return re.sub(rb'(!\xF9\x04.*?\0)!\xF9\x04.*', rb'\1;', gif, flags=re.DOTALL)
