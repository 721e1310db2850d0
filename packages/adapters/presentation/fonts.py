"""Fonts that the office knows by other names than decks have for them."""

import re
import subprocess
from functools import lru_cache
from xml.etree.ElementTree import Element

from elements import find, parse
from letters import MADE, MORE_LETTERS, ONLY_LATIN
from sizes import design_of, first, styles_of
from tabs import looks_of

WEIGHTS = {'100': ' Thin', '200': ' ExtraLight', '300': ' Light', '500': ' Medium', '600': ' SemiBold', '800': ' ExtraBold', '900': ' Black'}
FROM_ELSEWHERE = re.compile('[^+]*-|CM|JetBrains')  # Web pages and PDF files, those of LaTeX, and editors that keep their letters to themselves.
NARROW_KANA = 'ＭＳ Ｐ', 'MS P', 'Gothic UI', 'UI Gothic', 'HGP', 'UDP', ' NK-'
HALF_WIDE = '-128', '-127', '-120'  # Japanese, Korean and Taiwanese fonts.
SCRIPTS = {
    **{'ja': ('Jpan', 'a:ea'), 'ko': ('Hang', 'a:ea'), 'zh-CN': ('Hans', 'a:ea'), 'zh-TW': ('Hant', 'a:ea')},
    **{'th': ('Thai', 'a:cs'), 'he': ('Hebr', 'a:cs'), 'ar': ('Arab', 'a:cs'), 'fa': ('Arab', 'a:cs')},
}
LATIN_SCRIPTS = {'el': 'Grek', 'vi': 'Viet', **dict.fromkeys(('bg', 'ru', 'uk'), 'Cyrl')}


def numbered_letters(part):
    """Google calls "Orbitron Black" "Orbitron;900" where a text is drawn into a frame."""
    for letters in part.iter('a:latin'):
        name, number, weight = letters.get('typeface', '').partition(';')
        if number:
            letters.set('typeface', name + WEIGHTS.get(weight, ''))
            yield letters


@lru_cache
def installed_fonts():
    """By all their names, in small letters. Those of old fonts may be garbled, and every office asks for this before it starts."""
    return subprocess.run(['fc-list', '-f', '%{family},'], capture_output=True, check=True, encoding='utf-8', errors='replace').stdout.lower().split(',')


def is_installed(name):
    """Or may be what the deck brings along."""
    return any(font != '' and font == name.lower() or font.startswith('brought-') for font in installed_fonts())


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


def wide_kana(part):
    """Many Japanese fonts have a "ト" that is narrower than "図". So has the one that takes their place, but it has to be asked for them."""
    for letters in part.iter('a:ea'):
        font = letters.get('typeface', '')
        if any(name in font for name in NARROW_KANA):
            letters.set('typeface', f'{font}:palt')
            yield letters


def half_wide_letters(part):
    """A Japanese, Korean or Taiwanese font of fixed width has Latin letters that are half as wide as the others. The office would take wider
    ones: lines broke anew. Other Chinese fonts may only say that their width is fixed, as "迷你简菱心" does."""
    for letters in part.iter('a:latin'):
        is_fixed = int(letters.get('pitchFamily', 0)) % 4 == 1
        if is_fixed and letters.get('charset') in HALF_WIDE and letters.get('typeface').lower() not in installed_fonts():
            letters.set('typeface', 'ＭＳ ゴシック')
            yield letters


def narrow_blanks(part):
    """They are Latin letters. Before Asian ones the office would take those of the Asian font: what somebody has placed with blanks stood further left."""
    names = {other: f'Wide as {name}' for name, others in ONLY_LATIN.items() for other in (name, *others)}
    for run in part.iter('a:r'):
        latin, asian, text = find(run, 'a:rPr', 'a:latin'), find(run, 'a:rPr', 'a:ea'), find(run, 'a:t')
        if None not in (latin, asian, text) and (text.text or '').isspace():
            asian.set('typeface', names.get(latin.get('typeface'), latin.get('typeface')))
            yield run


def unnamed_fonts(part, languages):
    """Most themes have an Asian font for each language, and none for all. The office would take its own: serifs were missing,
    and Thai letters were half as large again."""
    known = (kind for language, _ in languages.most_common() for start, kind in SCRIPTS.items() if str(language).startswith(start))
    script, letters = next(known, ('none', 'a:ea'))
    for kind in ('a:majorFont', 'a:minorFont'):
        for fonts in part.iter(kind):
            usual, own = find(fonts, letters), next((font for font in fonts if font.get('script') == script), None)
            if None not in (usual, own) and not usual.get('typeface'):
                usual.set('typeface', own.get('typeface'))
                yield usual


def wide_hebrew_letters(part, languages):
    """Newer systems have them in "Liberation Sans", too, but a tenth wider than in "Arial": lines broke anew. Those that the build makes are as wide."""
    own = (letters.get('lang') for letters in part.iter('a:rPr'))
    if any(str(language).startswith('he') for language in (*languages, *own)):
        for letters in part.iter('a:cs'):
            if (name := letters.get('typeface')) in MORE_LETTERS.values() and name in MADE:
                letters.set('typeface', f'Wide as {name}')
                yield letters


def keep_languages(slide, name, package, designs, usual):
    """Whether there were Greek, Russian or Vietnamese texts for which the theme names another font. PowerPoint takes that wherever a text says that it
    has such a language, also for its digits. The designs hold the texts of all layouts and masters by name,
    and `usual` is the style of the whole deck."""

    def script_of(letters):
        return LATIN_SCRIPTS.get(letters.get('lang', '')[:2])

    if not any(map(script_of, slide.iter('a:rPr'))):
        return False
    layout = design_of(package, name, 'slideLayouts')
    master = design_of(package, layout, 'slideMasters')
    theme = parse(package.read(design_of(package, master, 'theme')))
    kinds = ('+mj-lt', 'a:majorFont'), ('+mn-lt', 'a:minorFont')
    others = {(kind, font.get('script')): font.get('typeface') for kind, tag in kinds for fonts in theme.iter(tag) for font in fonts}
    is_changed = False
    for shape in (*slide.iter('p:sp'), *slide.iter('a:tbl')):
        text, styles = find(shape, 'p:txBody'), styles_of(shape, designs.get(layout, {}), designs.get(master, {}), usual)
        fonts = [find(look, 'a:defRPr', 'a:latin') for look in looks_of(None, text, styles)]
        for letters in shape.iter('a:rPr'):
            own = find(letters, 'a:latin')
            other = script_of(letters) and others.get((first((own, *fonts), {}).get('typeface'), script_of(letters)))
            if other:
                letters[:] = [*(part for part in letters if part is not own), Element('a:latin', typeface=other)]
                is_changed = True
    return is_changed
