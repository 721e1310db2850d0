"""Letters and links that the office would show otherwise."""

import re

from elements import find, parse, percent


def torn_words(part):
    """Arabic letters hold on to each other. Where a design sets all letters apart, the office would tear them, or tie the wrong ones."""
    for run in part.iter('a:r'):
        letters, text = find(run, 'a:rPr'), find(run, 'a:t')
        if None not in (letters, text) and re.search('[\u0600-\u06FF]', text.text or ''):
            letters.set('spc', '0')
            yield run


def misplaced_dots(part):
    """That behind a Hebrew or Arabic sentence belongs to its left, also in a design whose lines begin at the left. The office would put it at the other end."""
    for run in part.iter('a:r'):
        letters, text = find(run, 'a:rPr'), find(run, 'a:t')
        if None not in (letters, text) and letters.get('lang', '')[:2] in ('ar', 'fa', 'he') and re.search(r'[.,:;!?]\s*$', text.text or ''):
            text.text += '\u200F'
            yield run


def lines_across(part):
    """All but those whose letters stand below each other: there a mark without a width would take the place of one."""
    stacked = {line for shape in part.iter('p:sp') for line in shape.iter('a:p') if find(shape, 'p:txBody', 'a:bodyPr').get('vert') == 'wordArtVert'}
    return [line for line in part.iter('a:p') if line not in stacked]


def covered_signs(part):
    """The Arabic "no" has two letters that are drawn as one. In a font without Arabic letters the office would draw the sign before it over it, as in
    "yes/no" or "- no", unless more belongs to the word: here a mark without a width. Unlike others this one stays with its letter where a line from
    left to right ends."""
    written = [text for line in lines_across(part) for text in line.iter('a:t')]
    for text in (*written, *part.iter('c:v')):  # Charts have their names there.
        text.text, count = re.subn('\\b\u0644[\u0622\u0623\u0625\u0627](?![\\w\u064B-\u0652])', '\\g<0>\u034F', text.text or '')
        if count:
            yield text


def joined(part, is_lost):
    """Makes one of two pieces that follow each other and look alike, where the office would lose something of the second one. Letters may stand closer
    in one of them: together they are as wide."""

    def look_of(letters):
        return [*map(letters.get, ('sz', 'b', 'i', 'u', 'baseline')), *((look.tag, look.attrib) for part in letters for look in part.iter())]

    for paragraph in part.iter('a:p'):
        before = None
        for run in list(paragraph):
            letters, text = find(run, 'a:rPr'), find(run, 'a:t')
            if run.tag != 'a:r' or None in (letters, text) or not text.text:
                before = None
            elif before is None or not is_lost(letters, text.text) or look_of(letters) != look_of(before[0]):
                before = letters, text
            else:
                look, whole = before
                apart = sum(len(piece.text) * int(own.get('spc', 0)) for own, piece in (before, (letters, text)))
                whole.text += text.text
                if look.get('spc') != letters.get('spc'):
                    look.set('spc', str(round(apart / len(whole.text))))
                paragraph.remove(run)
                yield paragraph


def lone_letters(part):
    """Texts out of a PDF have many that stand closer than others. The office forgets that where each is a piece of its own: titles came wider, and
    broke anew."""
    return joined(part, lambda letters, text: int(letters.get('spc', 0)) < 0 and len(text) == 1 and text != '\t')


def keep_numbers(slide):
    """Those of slides that don't count from 1, mostly as their title is to be 0. The office always does, but PowerPoint has written what it shows."""
    numbers = [field for field in slide.iter('a:fld') if field.get('type') == 'slidenum' and ''.join(field.itertext()).strip().isdecimal()]
    for number in numbers:
        number.tag, number.attrib = 'a:r', {}
    return len(numbers) > 0


def wide_marks(part):
    """Canva leaves signs without a width in its texts. The office gives them one: a title that filled its frame broke within a word."""
    for text in part.iter('a:t'):
        if '\uFEFF' in (text.text or ''):
            text.text = text.text.replace('\uFEFF', '')
            yield text


# Asian lines break anywhere. Arabic, Thai and Indian letters may come wider than in PowerPoint: a word that fills its cell would lose its last one.
BEHIND_SLASH = '(?<=/)(?=[!-\u05FF\u1E00-\u2E7F])'


def torn_addresses(part):
    """PowerPoint breaks a line at a blank or behind "-", or where a word is longer than that. The office would also do so behind "/": what follows came a line
    lower, and out of its frame. Of an address PowerPoint keeps the words apart that it doesn't know."""
    for line in lines_across(part):
        before = ''
        for text in (find(run, 'a:t') for run in line.iter('a:r')):
            letters = before + (text.text or '')
            if re.search(BEHIND_SLASH, letters):
                text.text = re.sub(BEHIND_SLASH, '\u2060', letters)[len(before) :]
                yield text
            before = letters[-1:]


def doubled_breaks(part):
    """Pasted texts may have two signs for the end of a line, the second one where the next begins. There the office would begin one more: a bullet stood
    above each line."""
    for line in part.iter('a:p'):
        for before, piece in zip((None, *line), line):
            text = find(piece, 'a:t')
            if text is not None and (before is None or before.tag != 'a:r') and (text.text or '').startswith('\n'):
                text.text = text.text.lstrip('\n')
                yield line


def high_capitals(part):
    """Small ones, as "Mesh" has them, would come as high as the first of each word: lines broke anew. Newer offices have them."""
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


def clear_letters(part):
    """White ones with an outline that one can hardly see would be as clear as that."""
    for letters in part.iter('a:rPr'):
        colour = find(letters, 'a:ln', 'a:solidFill')
        share = None if colour is None else next(colour.iter('a:alpha'), None)
        if share is not None and percent(share.get('val')) < 50 and find(letters, 'a:noFill') is None:
            letters.remove(find(letters, 'a:ln'))
            yield letters


def counted_spaces(part):
    """Wide ones at the end of a Japanese line may stand beyond it. The office would make room for them: names broke in narrow cells, and lines left the
    middle. Underlined ones are there to be seen."""
    for line in part.iter('a:p'):
        texts = [letters for letters in line.iter('a:t') if letters.text]
        is_underlined = any(look.get('u', 'none') != 'none' for look in line.iter('a:rPr'))
        if texts and not is_underlined and texts[-1].text.endswith('\u3000') and ''.join(letters.text for letters in texts).strip():
            texts[-1].text = texts[-1].text.rstrip()
            yield line


def pale_letters(part):
    """The office draws outlines only around white letters, and pale ones could hardly be read without theirs. One of the same colour only makes them
    bolder."""
    for letters in part.iter('a:rPr'):
        outline, colour = find(letters, 'a:ln', 'a:solidFill'), find(letters, 'a:solidFill', 'a:srgbClr')
        is_seen = None not in (outline, colour) and [look.attrib for look in outline] != [colour.attrib]
        if is_seen and min(bytes.fromhex(colour.get('val'))) > 0xB0:
            colour.set('val', 'FFFFFF')
            yield letters


def striped_letters(part):
    """Those with a pattern, as some of the ready-made ones, would have the colour between its lines: on white nobody saw them. Where the lines are white
    themselves that is the one to see."""
    for letters in part.iter('a:rPr'):
        pattern = find(letters, 'a:pattFill')
        if pattern is not None and (lines := find(pattern, 'a:fgClr'))[0].get('val') not in ('FFFFFF', 'bg1'):
            pattern.tag, pattern.attrib, pattern[:] = 'a:solidFill', {}, lines[:]
            yield letters


def black_footers(part):
    """Where that of a layout is empty the office forgets how it looks: those of slides came black, and with serifs."""
    for shape in part.iter('p:sp'):
        place, line = find(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph'), find(shape, 'p:txBody', 'a:p')
        if None not in (place, line) and place.get('type') == 'ftr' and not any(letters.text for letters in shape.iter('a:t')):
            line[:] = [*(part for part in line if part.tag == 'a:pPr'), parse('<a:r><a:rPr/><a:t> </a:t></a:r>')]
            yield shape


FULL_WIDTH = {ord(' '): '\u3000'} | {code: chr(code + 0xFEE0) for code in range(0x21, 0x7F)}


def unstacked_letters(part, office_version):
    """Where all letters are to stand below each other, also Latin ones, the office would write as usual, across a frame that is as narrow as a letter.
    It can only do that with Asian ones, and with Latin ones that are as wide. Newer offices can do it with a single line in a shape of its own."""
    for shape in part.iter('p:sp'):
        text, place = find(shape, 'p:txBody'), find(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph')
        frame = find(text, 'a:bodyPr')
        direction = '' if frame is None else frame.get('vert')
        is_known = office_version >= 24 and direction == 'wordArtVert' and place is None and len([*text.iter('a:p'), *text.iter('a:br')]) == 1
        if direction in ('wordArtVert', 'wordArtVertRtl') and not is_known:
            if direction == 'wordArtVert':  # The first line is the left one.
                lines = [line for line in text if line.tag == 'a:p']
                text[:] = [*(part for part in text if part not in lines), *reversed(lines)]
            frame.set('vert', 'eaVert')
            for letters in text.iter('a:t'):
                letters.text = (letters.text or '').translate(FULL_WIDTH)
            yield frame


def lying_texts(part):
    """Those that run up or down would stand as usual in the frames of a design, letter below letter where these are narrow. The frames can be turned."""
    for shape in part.iter('p:sp'):
        frame, place = find(shape, 'p:txBody', 'a:bodyPr'), find(shape, 'p:nvSpPr', 'p:nvPr', 'p:ph')
        outline = find(shape, 'p:spPr', 'a:xfrm')
        if None in (frame, place, outline) or place.get('orient') == 'vert' or frame.get('vert') not in ('vert', 'vert270'):
            continue
        corner, size = outline
        width, height = int(size.get('cx')), int(size.get('cy'))
        further = (width - height) // 2  # It turns around its middle.
        corner.attrib = {'x': str(int(corner.get('x')) + further), 'y': str(int(corner.get('y')) - further)}
        size.attrib = {'cx': str(height), 'cy': str(width)}
        outline.set('rot', str(int(outline.get('rot', 0)) + (5_400_000 if frame.get('vert') == 'vert' else 16_200_000)))
        frame.set('vert', 'horz')
        yield shape


COLOUR_OF_TEXT = '''<a:extLst><a:ext uri="{A12FA001-AC4F-418D-AE19-62706E023703}">
  <ahyp:hlinkClr xmlns:ahyp="http://schemas.microsoft.com/office/drawing/2018/hyperlinkcolor" val="tx"/></a:ext></a:extLst>'''


def colourless_links(part):
    """The office gives them a colour of its own, unless they say that they have that of their text."""
    for letters in part.iter('a:rPr'):
        link = find(letters, 'a:hlinkClick')
        if link is None or len(link) > 0:
            continue
        letters.attrib.setdefault('u', 'sng')
        letters[:] = [part for part in letters if part.tag != 'a:solidFill']
        letters.insert(0, parse('<a:solidFill><a:schemeClr val="hlink"/></a:solidFill>'))
        link.append(parse(COLOUR_OF_TEXT))
        yield letters


def halved_links(part):
    """PowerPoint keeps a word that it doesn't know apart. The office would give the rest of its link the colour of what follows."""
    return joined(part, lambda letters, _: find(letters, 'a:hlinkClick') is not None)


def unwanted_links(part):
    """Where nobody can follow them they become text, which breaks into lines as everything else. The office would end at a shape that leads to a slide
    which is gone."""
    for linked in (*part.iter('a:rPr'), *part.iter('p:cNvPr')):
        link = find(linked, 'a:hlinkClick')
        if link is not None and link.get('action') != 'ppaction://media':  # A film has that.
            linked.remove(link)
            if linked.tag == 'a:rPr':
                linked.attrib.setdefault('u', 'sng')
            yield linked
