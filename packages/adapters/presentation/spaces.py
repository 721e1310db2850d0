"""Where texts stand in their frames, and how far apart their paragraphs are, where the office would have it otherwise."""

import re
from collections import ChainMap
from copy import deepcopy
from xml.etree.ElementTree import Element

from elements import YES, find, parse, percent
from sizes import designs_of, first, styles_of
from tabs import BULLETS, looks_of

LOOKS = {'a:pPr', *(f'a:lvl{number}pPr' for number in range(1, 10))}


def paragraphs(part):
    """How they look, and those of each level of a style."""
    return (look for look in part.iter() if look.tag in LOOKS)


def is_drawn(text):
    """Along a line, or into its frame."""
    form = find(text, 'a:bodyPr', 'a:prstTxWarp')
    return form is not None and form.get('prst') != 'textNoShape'


def joined_lines(part):
    """Where somebody has ended a line within a paragraph the office would draw what follows right behind it: "Welcome back" read "Welcomeback"."""
    for text in filter(is_drawn, part.iter('p:txBody')):
        for end in text.iter('a:br'):
            end.tag = 'a:r'
            end.append(parse('<a:t> </a:t>'))
            yield end


def growing_frames(part):
    """PowerPoint says how much smaller it has made a text. Where it says nothing all lines fit, but it doesn't count empty ones at the end: with
    these a text may be higher than its frame, and stands around the middle or above the lower edge. The office would make the frame higher, or the
    letters smaller. It may do so elsewhere: there only its own letters are too wide."""
    for text in part.iter('p:txBody'):
        measure = find(text, 'a:bodyPr', 'a:normAutofit')
        ends_empty = all(part.tag in ('a:pPr', 'a:endParaRPr') for part in text[-1])
        if measure is not None and not measure.attrib and not is_drawn(text) and ends_empty:  # Those are never higher.
            measure.tag = 'a:noAutofit'
            yield measure


# Where a line ends that stands at the left, in the middle or at the right.
ENDS = {'l': ['rIns'], 'ctr': ['lIns', 'rIns'], 'r': ['lIns']}


def size_of(text):
    """That of its first letters."""
    looks = *text.iter('a:rPr'), find(text, 'a:lstStyle', 'a:lvl1pPr', 'a:defRPr')
    return 127 * next((int(look.get('sz')) for look in looks if look is not None and look.get('sz')), 1800)


def has_room_for_one(shape):
    """Whether a second line would leave its frame. Those that are as high as their text tell that elsewhere."""
    text, size = find(shape, 'p:txBody'), find(shape, 'p:spPr', 'a:xfrm', 'a:ext')
    if size is None or find(text, 'a:bodyPr', 'a:spAutoFit') is not None or next(text.iter('a:br'), None) is not None:
        return False
    return int(size.get('cy')) < 2 * 1.2 * size_of(text)


def is_torn(words, shape):
    """One that is twice as wide as its frame: letters that somebody has put below each other, or a long address."""
    text, size = find(shape, 'p:txBody'), find(shape, 'p:spPr', 'a:xfrm', 'a:ext')
    room = 0 if size is None else int(size.get('cx')) - sum(int(find(text, 'a:bodyPr').get(side, 91_440)) for side in ('lIns', 'rIns'))
    return 0 < 2 * room < max(map(len, words)) * size_of(text) / 2


def whole_lines(part):
    """A single word mostly fits its shape, and so does a line where there is room for one. Where its letters come a little wider a word may end as far
    beyond as it would usually end before, and a line by a fiftieth: "Login" lost its last letter to a second one."""
    for shape in part.iter('p:sp'):
        text, style = find(shape, 'p:txBody'), find(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph')
        frame = find(text, 'a:bodyPr')
        if frame is None or style is not None or (frame.get('wrap', 'square'), frame.get('vert', 'horz')) != ('square', 'horz'):
            continue
        lines = [''.join(letters.text or '' for letters in line.iter('a:t')).strip() for line in text.iter('a:p')]
        are_words = not any(re.search(r'[\s\u2E80-\uFFEF]', line) for line in lines)  # Asian lines break anywhere.
        if any(lines) and (are_words and not is_torn(lines, shape) or len(lines) == 1 and has_room_for_one(shape)):
            ends = {first((look.get('algn') for look in looks_of(line, text)), 'l') for line in text.iter('a:p')}
            sides = ENDS.get(ends.pop(), ()) if len(ends) == 1 else ()  # Where lines stand at both, those at the right would leave it.
            for side in sides:
                more = 182_880 if are_words else int(find(shape, 'p:spPr', 'a:xfrm', 'a:ext').get('cx')) // 50 // len(sides)
                frame.set(side, str(int(frame.get(side, 91_440)) - more))
            yield frame


def narrow_frames(part):
    """PowerPoint makes columns as wide as their longest word after a double click, and letters in diagrams as large as there is room. The office would
    break a word that just fits."""
    edges = [(cell, 'marR') for cell in part.iter('a:tcPr') if cell.get('vert', 'horz') == 'horz']
    edges += [(find(text, 'a:bodyPr'), 'rIns') for text in part.iter('dsp:txBody')]
    for frame, edge in edges:
        frame.set(edge, str(max(0, int(frame.get(edge, 91_440)) - 6350)))
        yield frame


def fitted_shapes(part):
    """PowerPoint has made them as large as their texts. Where a line may be longer than its shape newer offices would break it, and older ones move it.
    In a place of the design, as with pasted code, the shape would become as high as the design's text, and one with empty lines as high as these. One that
    is upside down would leave its place as it gets another height, and mostly its slide."""
    for shape in part.iter('p:sp'):
        frame, outline = find(shape, 'p:txBody', 'a:bodyPr'), find(shape, 'p:spPr', 'a:xfrm')
        size = find(frame, 'a:spAutoFit')
        has_other_text = find(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph') is not None or not any(letters.text for letters in shape.iter('a:t'))
        is_fixed = outline is not None and (has_other_text or outline.get('flipV') in YES)
        if size is not None and (frame.get('wrap') == 'none' or is_fixed):
            size.tag = 'a:noAutofit'
            yield shape


def stretched_lines(part):
    """In texts with two straight edges the office would stretch each line that somebody has ended, however short: two words stood at its ends."""
    for line in part.iter('a:p'):
        look = find(line, 'a:pPr')
        if look is not None and look.get('algn') == 'just' and find(line, 'a:br') is not None:
            look.set('algn', 'r' if look.get('rtl') in YES else 'l')
            yield line


def lost_spaces(part):
    """Decks from Google Slides have one above the first paragraph, too: texts stood too high. Google itself has left it out since it writes
    "ahyp" at the top of its slides, and pictures covered titles that stood lower. PowerPoint shows it, and saves slides without that."""
    for text in part.iter('p:txBody') if 'xmlns:ahyp' not in part.attrib else ():
        frame, space = find(text, 'a:bodyPr'), find(text, 'a:p', 'a:pPr', 'a:spcBef', 'a:spcPts')
        if space is not None and space.get('val') != '0' and frame.get('spcFirstLastPara') in YES:
            frame.set('tIns', str(int(frame.get('tIns', 45_720)) + int(space.get('val')) * 127))
            yield text


def keep_first_lines(slide, behind, usual):
    """Whether there were lines far apart. There PowerPoint leaves out up to a fifth of one above the first, unless its text stands in the middle or below.
    The office wouldn't: all of it came lower. The other arguments are those of `keep_sizes`."""
    is_changed = False
    for shape in slide.iter('p:sp'):
        text, line = find(shape, 'p:txBody'), find(shape, 'p:txBody', 'a:p')
        if line is None:
            continue
        frames = (find(own, 'a:bodyPr') for own in (text, *designs_of(shape, *behind)))
        frame = ChainMap(*(own.attrib for own in frames if own is not None))
        if (frame.get('vert', 'horz'), frame.get('anchor', 't')) != ('horz', 't'):
            continue
        looks = looks_of(line, text, styles_of(shape, *behind, usual))
        # Google makes lines higher whose bullets are larger than their letters: texts whose design alone sets them apart stand best as they are.
        # Others in decks of Google stand twice as much higher as elsewhere.
        closest, each = (looks[:1], 0.012) if frame.get('spcFirstLastPara') in YES else (looks, 0.006)
        share = find(first((find(look, 'a:lnSpc') for look in closest), None), 'a:spcPct')
        letters = find(line, 'a:r', 'a:rPr'), *(find(look, 'a:defRPr') for look in looks)
        size = first((look.get('sz') for look in letters if look is not None), 1800)
        less = 0 if share is None else 127 * int(size) * min(0.2, each * (percent(share.get('val')) - 100))
        if less > 0:
            frame['tIns'] = str(round(int(frame.get('tIns', 45_720)) - less))
            if find(text, 'a:bodyPr', 'a:spAutoFit') is not None:  # It stays as high.
                frame['bIns'] = str(round(int(frame.get('bIns', 45_720)) + less))
            is_changed = True
    return is_changed


def keep_arches(slide, behind, usual):
    """Whether there were titles to be drawn along an arch, or into their frame, in the places of a design: they would be written as usual, across what
    stands below. They need no place where they say themselves how they look. The other arguments are those of `keep_sizes`."""
    is_changed = False
    for shape in slide.iter('p:sp'):
        text, place, outline = find(shape, 'p:txBody'), find(shape, 'p:nvSpPr', 'p:nvPr'), find(shape, 'p:spPr')
        if None in (find(place, 'p:ph'), find(outline, 'a:xfrm')) or not is_drawn(text):
            continue
        looks = [look for style in (find(text, 'a:lstStyle'), *styles_of(shape, *behind, usual)) if (look := find(style, 'a:lvl1pPr')) is not None]
        letters = [look for look in (find(look, 'a:defRPr') for look in reversed(looks)) if look is not None]  # The closest come last.
        style = parse('<a:lstStyle><a:lvl1pPr><a:defRPr/></a:lvl1pPr></a:lstStyle>')
        style[0][0].attrib = {name: value for look in letters for name, value in look.items()}
        style[0][0].extend(deepcopy([*{part.tag: part for look in letters for part in look}.values()]))
        text[:] = [find(text, 'a:bodyPr'), style, *text.iter('a:p')]
        for line in text.iter('a:p'):
            if (look := find(line, 'a:pPr')) is None:
                line.insert(0, look := Element('a:pPr'))
            look.attrib.setdefault('algn', first((look.get('algn') for look in looks), 'l'))
        place.remove(find(place, 'p:ph'))
        if find(outline, 'a:prstGeom') is None:
            outline.insert(1, Element('a:prstGeom', prst='rect'))
        is_changed = True
    return is_changed


def empty_lines(part):
    """Offices forget the level of an empty line, and newer ones the space above the last one: what follows, or stands around the middle
    of its frame, came higher or lower. They keep both where something is written."""
    for text in part.iter('p:txBody'):
        lines = [*text.iter('a:p')]
        for line in lines if any(letters.text for letters in text.iter('a:t')) else ():
            if (look := find(line, 'a:pPr')) is None:
                look = Element('a:pPr')
            is_safe = look.get('lvl', '0') == '0' and line is not lines[-1]
            is_empty = {part.tag for part in line} <= {'a:pPr', 'a:r', 'a:endParaRPr'} and not any(letters.text for letters in line.iter('a:t'))
            if is_safe or not is_empty:
                continue
            look[:] = [*(part for part in look if part.tag not in BULLETS), Element('a:buNone')]
            space = parse('<a:r><a:rPr/><a:t> </a:t></a:r>')
            for letters in (*line.iter('a:endParaRPr'), *line.iter('a:rPr')):  # Some programs write a text without letters there.
                if letters.get('sz'):
                    space[0].set('sz', letters.get('sz'))
            line[:] = [look, space]
            yield text


def kept_edges(part):
    """The office gives those of one paragraph to the next ones, too, where neither these nor their style have any: lists came in narrow columns."""
    for frame in (*part.iter('p:sp'), *part.iter('a:tc')):
        has_design = find(frame, 'p:nvSpPr', 'p:nvPr', 'p:ph') is not None  # That says where lines begin, but hardly ever where they end.
        for edge in ('marR',) if has_design else ('marR', 'indent'):
            has_style = any(edge in look.attrib for look in paragraphs(frame) if look.tag != 'a:pPr')
            if has_style or all(look.get(edge, '0') == '0' for look in frame.iter('a:pPr')):
                continue
            for line in frame.iter('a:p'):
                if (look := find(line, 'a:pPr')) is None:
                    line.insert(0, look := Element('a:pPr'))
                look.attrib.setdefault(edge, '0')
            yield frame


def close_paragraphs(part):
    """Where a design says how far apart they are by a share, PowerPoint takes that of a line's height, the office that of its letters' size."""
    for kind in ('a:spcBef', 'a:spcAft'):
        for space in part.iter(kind):
            share = find(space, 'a:spcPct')
            if share is not None and percent(share.get('val')) > 0:
                share.set('val', str(round(1200 * percent(share.get('val')))))
                yield space
