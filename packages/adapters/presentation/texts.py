"""Texts that the office would show otherwise: bullets, spaces, colours."""

import re
import subprocess
import unicodedata
from copy import deepcopy
from functools import lru_cache
from xml.etree.ElementTree import Element

from elements import find, parse, percent
from tabs import BULLETS


def numbered(first, last):
    """The letters of a font by their numbers. Decks name them in two ways."""
    return {chr(page + code) for page in (0, 0xF000) for code in range(first, last + 1)}


# Of fonts that the system lacks: what nothing there takes the place of, and what is closest to it.
LACKING = {
    'Wingdings': (numbered(0xA7, 0xA7), '▪'),  # Something does, but stands too high.
    'Courier New': ({'o'}, '○'),  # The same.
    'Wingdings 2': (numbered(0x84, 0x96), '•'),
    'Wingdings 3': (numbered(0x80, 0xC4), '►'),
}

WIDE_SIGNS = ''.join(map(chr, (code for code in range(0x2300, 0x2C00) if unicodedata.east_asian_width(chr(code)) == 'W')))
RARE_SIGNS = '⏭-⏯⏱⏲⏸-⏺Ⓜ⛈⛏⛑⛓⛩⛰⛱⛴⛷-⛹⤴⤵'  # Only emoji fonts have these.
EMOJI = re.compile(f'[\uFE0F\U0001F000-\U0001FAFF{WIDE_SIGNS}{RARE_SIGNS}]')
SIGN = re.compile(f'(?!{EMOJI.pattern})[⁉ℹ↖-↪⌀-⏿▶◀◻◼☀-➿⬅-⬇](?!\uFE0F)')

WEIGHTS = {'100': ' Thin', '200': ' ExtraLight', '300': ' Light', '500': ' Medium', '600': ' SemiBold', '800': ' ExtraBold', '900': ' Black'}
LOOKS = {'a:pPr', *(f'a:lvl{number}pPr' for number in range(1, 10))}


def paragraphs(part):
    """How they look, and those of each level of a style."""
    return (look for look in part.iter() if look.tag in LOOKS)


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


def emoji_for_bullets(part):
    """The office would take the coloured "✔" of an emoji font, and leave a hole in a PDF."""
    for paragraph, bullet in bullets(part):
        if SIGN.fullmatch(bullet.get('char')):
            if find(paragraph, 'a:buFont') is None:
                paragraph.insert(list(paragraph).index(bullet), Element('a:buFont'))
            find(paragraph, 'a:buFont').attrib = {'typeface': 'DejaVu Sans'}
            yield paragraph


def unseen_signs(part):
    """The office would take emoji for them. This font has them as letters, in the colour of their text."""
    fonts = 'a:latin', 'a:ea', 'a:cs'
    for paragraph in part.iter('a:p'):
        for run in [run for run in paragraph if run.tag == 'a:r' and SIGN.search(find(run, 'a:t').text or '')]:
            place = list(paragraph).index(run)
            paragraph.remove(run)
            for text in filter(None, re.split(f'({SIGN.pattern})', find(run, 'a:t').text)):
                paragraph.insert(place, piece := deepcopy(run))
                place += 1
                find(piece, 'a:t').text = text
                if SIGN.fullmatch(text):
                    if (letters := find(piece, 'a:rPr')) is None:
                        piece.insert(0, letters := Element('a:rPr'))
                    letters[:] = [look for look in letters if look.tag not in (*fonts, 'a:sym')]
                    letters.extend(Element(font, typeface='DejaVu Sans') for font in fonts)
            yield paragraph


def torn_words(part):
    """Arabic letters hold on to each other. Where a design sets all letters apart, the office would tear them, or tie the wrong ones."""
    for run in part.iter('a:r'):
        letters, text = find(run, 'a:rPr'), find(run, 'a:t')
        if None not in (letters, text) and re.search('[\u0600-\u06FF]', text.text or ''):
            letters.set('spc', '0')
            yield run


def lone_letters(part):
    """Texts out of a PDF have many that stand closer than others. The office forgets that where each is a piece of its own: titles came wider, and
    broke anew. Together with what is before them they are as wide as they should be."""

    def look_of(letters):
        return [*map(letters.get, ('sz', 'b', 'i', 'u')), *((look.tag, look.attrib) for part in letters for look in part.iter())]

    for paragraph in part.iter('a:p'):
        before = None
        for run in list(paragraph):
            letters, text = find(run, 'a:rPr'), find(run, 'a:t')
            if run.tag != 'a:r' or None in (letters, text) or not text.text:
                before = None
                continue
            closer = int(letters.get('spc', 0))
            if before is None or closer >= 0 or len(text.text) > 1 or text.text == '\t' or look_of(letters) != look_of(before[0]):
                before = letters, text
                continue
            whole_look, whole = before
            apart = len(whole.text) * int(whole_look.get('spc', 0)) + closer
            whole.text += text.text
            whole_look.set('spc', str(round(apart / len(whole.text))))
            paragraph.remove(run)
            yield paragraph


def boxes_for_arrows(part):
    """PowerPoint makes an arrow of "-->" that only "Wingdings" has. Between Asian letters nothing takes its place."""
    for run in part.iter('a:r'):
        font, text = find(run, 'a:rPr', 'a:sym'), find(run, 'a:t')
        if None not in (font, text) and font.get('typeface') == 'Wingdings' and '\uF0E0' in (text.text or ''):
            text.text = text.text.replace('\uF0E0', '→')
            yield run


# What letters stand for in fonts that the system lacks. Decks number them in two ways.
SIGNS_OF = {
    font: {chr(page + ord(letter)): sign for page in (0, 0xF000) for letter, sign in zip(letters, signs)}
    for font, letters, signs in (('Wingdings 2', 'OPRS', '✗✓☑☒'), ('Wingdings 3', 'pqrstuvwxyz{|}', '▲▼△▽◄►◁▷◣◢◤◥◂▸'))
}


def letters_for_signs(part):
    """Designs draw with them: where "Wingdings 3" has a coloured corner, a "z" stood beside titles."""
    for run in part.iter('a:r'):
        font, text = find(run, 'a:rPr', 'a:latin'), find(run, 'a:t')
        signs = SIGNS_OF.get('' if font is None else font.get('typeface'), {})
        if text is not None and text.text and set(text.text) <= {*signs}:
            text.text = ''.join(signs[letter] for letter in text.text)
            font.attrib = {'typeface': 'DejaVu Sans'}
            yield run


def wide_marks(part):
    """Canva leaves signs without a width in its texts. The office gives them one: a title that filled its frame broke within a word."""
    for text in part.iter('a:t'):
        if '\uFEFF' in (text.text or ''):
            text.text = text.text.replace('\uFEFF', '')
            yield text


def high_bullets(part):
    """Those of Google Slides have a size of their own. The office would make them as high as their text, and they touched it."""
    for paragraph in part.iter('a:p'):
        bullet, letters = find(paragraph, 'a:pPr', 'a:buSzPts'), find(paragraph, 'a:r', 'a:rPr')
        if None not in (bullet, letters) and letters.get('sz'):
            share = int(bullet.get('val')) / int(letters.get('sz'))
            bullet.tag, bullet.attrib = 'a:buSzPct', {'val': str(round(100_000 * min(max(0.25, share), 4)))}
            yield paragraph


def numbered_letters(part):
    """Google calls "Orbitron Black" "Orbitron;900" where a text is drawn into a frame."""
    for letters in part.iter('a:latin'):
        name, number, weight = letters.get('typeface', '').partition(';')
        if number:
            letters.set('typeface', name + WEIGHTS.get(weight, ''))
            yield letters


FROM_ELSEWHERE = re.compile('[^+]*-|CM|JetBrains')  # Web pages and PDF files, those of LaTeX, and editors that keep their letters to themselves.


@lru_cache
def installed_fonts():
    """By all their names, in small letters."""
    return subprocess.run(['fc-list', '-f', '%{family},'], capture_output=True, check=True, encoding='utf-8').stdout.lower().split(',')


def copied_letters(part):
    """They name a font that hardly anybody has but their source. PowerPoint says nothing else of it, and takes "Calibri": wider letters left their frames."""
    for letters in part.iter('a:rPr'):
        font = find(letters, 'a:latin')
        if font is None or [*font.attrib] != ['typeface'] or find(letters, 'a:cs') is not None:
            continue
        name = font.get('typeface')
        if FROM_ELSEWHERE.match(name) and name.lower() not in installed_fonts():
            font.set('typeface', 'Calibri')
            yield letters


NARROW_KANA = 'ＭＳ Ｐ', 'MS P', 'Gothic UI', 'UI Gothic', 'HGP', 'UDP', ' NK-'


def wide_kana(part):
    """Many Japanese fonts have a "ト" that is narrower than "図". So has the one that takes their place, but it has to be asked for them."""
    for letters in part.iter('a:ea'):
        font = letters.get('typeface', '')
        if any(name in font for name in NARROW_KANA):
            letters.set('typeface', f'{font}:palt')
            yield letters


SCRIPTS = {'ja-JP': ('Jpan', 'a:ea'), 'ko-KR': ('Hang', 'a:ea'), 'zh-CN': ('Hans', 'a:ea'), 'zh-TW': ('Hant', 'a:ea'), 'th-TH': ('Thai', 'a:cs')}


def unnamed_fonts(part, languages):
    """Most themes have an Asian font for each language, and none for all. The office would take its own: serifs were missing,
    and Thai letters were half as large again."""
    script, letters = next((SCRIPTS[language] for language, _ in languages.most_common() if language in SCRIPTS), ('none', 'a:ea'))
    for kind in ('a:majorFont', 'a:minorFont'):
        for fonts in part.iter(kind):
            usual, own = find(fonts, letters), next((font for font in fonts if font.get('script') == script), None)
            if None not in (usual, own) and not usual.get('typeface'):
                usual.set('typeface', own.get('typeface'))
                yield usual


def growing_frames(part):
    """PowerPoint says how much smaller it has made a text. Where it says nothing all lines fit, but it doesn't count empty ones at the end: with
    these a text may be higher than its frame, and stands around the middle or above the lower edge. The office would make the frame higher, or the
    letters smaller. It may do so elsewhere: there only its own letters are too wide."""
    for text in part.iter('p:txBody'):
        measure, form = find(text, 'a:bodyPr', 'a:normAutofit'), find(text, 'a:bodyPr', 'a:prstTxWarp')
        is_drawn = form is not None and form.get('prst') != 'textNoShape'  # Into its frame: it is never higher.
        ends_empty = all(part.tag in ('a:pPr', 'a:endParaRPr') for part in text[-1])
        if measure is not None and not measure.attrib and not is_drawn and ends_empty:
            measure.tag = 'a:noAutofit'
            yield measure


# Where a line ends that stands at the left, in the middle or at the right.
ENDS = {'l': ['rIns'], 'ctr': ['lIns', 'rIns'], 'r': ['lIns']}


def single_lines(part):
    """Where PowerPoint has fitted a frame to one line, its text needs no other. Letters that take the place of those it names may be a little
    wider: a last word left the tag that it stood on. The line may end as far beyond its frame as it would usually end before."""
    for shape in part.iter('p:sp'):
        text, size = find(shape, 'p:txBody'), find(shape, 'p:spPr', 'a:xfrm', 'a:ext')
        frame = find(text, 'a:bodyPr')
        is_box = find(shape, 'p:nvSpPr', 'p:cNvSpPr').get('txBox') == '1' and find(text, 'a:lstStyle', 'a:lvl1pPr') is None
        if not is_box or None in (size, find(frame, 'a:spAutoFit')) or (frame.get('wrap'), frame.get('vert', 'horz')) != ('square', 'horz'):
            continue
        height = int(size.get('cy')) - int(frame.get('tIns', 45_720)) - int(frame.get('bIns', 45_720))
        letters = max((int(look.get('sz', 1800)) for look in text.iter('a:rPr')), default=0)
        if len([*text.iter('a:p'), *text.iter('a:br')]) == 1 and height < 2 * 127 * letters:
            look = find(text, 'a:p', 'a:pPr')
            for side in ENDS.get('l' if look is None else look.get('algn', 'l'), ()):
                frame.set(side, '-91440')
            yield frame


def lost_spaces(part):
    """Decks from Google Slides have one above the first paragraph, too: texts stood too high. Google itself has left it out since it writes
    "ahyp" at the top of its slides, and pictures covered titles that stood lower. PowerPoint shows it, and saves slides without that."""
    for text in part.iter('p:txBody') if 'xmlns:ahyp' not in part.attrib else ():
        frame, space = find(text, 'a:bodyPr'), find(text, 'a:p', 'a:pPr', 'a:spcBef', 'a:spcPts')
        if space is not None and space.get('val') != '0' and frame.get('spcFirstLastPara') == '1':
            frame.set('tIns', str(int(frame.get('tIns', 45_720)) + int(space.get('val')) * 127))
            yield text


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

    def look_of(run):
        letters = find(run, 'a:rPr') if run.tag == 'a:r' else None
        link = find(letters, 'a:hlinkClick')
        return None if link is None else [link.get('r:id'), *map(letters.get, ('sz', 'b', 'i', 'u'))]

    for paragraph in part.iter('a:p'):
        first = look = None
        for run in list(paragraph):
            if look is None or look_of(run) != look:
                first, look = run, look_of(run)
                continue
            find(first, 'a:t').text = (find(first, 'a:t').text or '') + (find(run, 'a:t').text or '')
            paragraph.remove(run)
            yield run


def unwanted_links(part):
    """Where nobody can follow them they become text, which breaks into lines as everything else."""
    for letters in part.iter('a:rPr'):
        link = find(letters, 'a:hlinkClick')
        if link is not None:
            letters.attrib.setdefault('u', 'sng')
            letters.remove(link)
            yield letters
