"""The file of a deck: what it tells of its slides, and a copy of it that the office can read."""

import contextlib
import re
import zipfile
from collections import Counter
from xml.etree.ElementTree import Element

import unreadable
from effects import drop_lost_show
from elements import find, links_of, parse, put_outlines_aside, put_outlines_back, to_xml
from fonts import keep_languages
from formulas import forget_lost_pictures
from handwriting import keep_handwriting
from shapes import keep_colours
from sizes import design_of, keep_sizes, texts_behind, texts_in
from spaces import keep_arches, keep_first_lines
from tables import add_styles
from tabs import has_tabs, keep_tabs
from texts import keep_numbers

DRAWN = re.compile(r'ppt/(presentation|presProps|tableStyles|(slides|slideLayouts|slideMasters|theme)/[^/]+|(diagrams|drawings)/(drawing|colors)[^/]+|charts/chart[^/]+)\.xml')
QUESTIONS = []


def question(ask):
    """Marks what is asked of every slide while its XML is at hand. The office has forgotten it, or tells it only shape by shape."""
    QUESTIONS.append(ask)
    return ask


def slides_in(package):
    """Their names, as they follow each other."""
    links = links_of(package, 'ppt/presentation.xml')
    return [links[slide.get('r:id')] for slide in parse(package.read('ppt/presentation.xml')).iter('p:sldId')]


class Deck:
    """Some are no packages, as all old ones, or are made in other ways. Those tell nothing, and the office itself says what is damaged."""

    def __init__(self, path, office_version=0, links=False, is_printed=False):
        self.path = path
        self.office_version = office_version
        self.changed = {}  # Parts that the office couldn't read.
        self.answers = {}  # Of each part to all questions.
        self.slides = []  # Their answers, as they follow each other.
        self.is_understood = True  # Each part of it.
        self.table_styles = set()  # By the names that tables have for them.
        self.sizes_in_tables = {}  # Of letters that have none of their own, by master.
        self.has_moving_pictures = False
        self.last_shown = None  # The slide with which its show ends, where others follow.
        self.is_own = False  # Written by such an office itself, which knows how high it has made its texts.
        with contextlib.suppress(Exception), zipfile.ZipFile(path) as package:
            with contextlib.suppress(KeyError):
                self.is_own = b'LibreOffice_project' in package.read('docProps/app.xml')
            presentation = parse(package.read('ppt/presentation.xml'))
            self.style = find(presentation, 'p:defaultTextStyle')
            self.counts_from = presentation.get('firstSlideNum', '1')
            self.shows = {show.get('id') for show in presentation.iter('p:custShow') for _ in show.iter('p:sld')}  # Of some slides.
            self.designs = {}  # The texts of layouts and masters.
            self.languages = Counter()  # Of the texts on slides.
            for name in sorted(package.namelist()):  # Designs come before the slides, and themes after them.
                if DRAWN.fullmatch(name):
                    self.answers[name] = self.read(name, package, links, is_printed)
                elif name.lower().endswith('.gif'):
                    self.has_moving_pictures = True
                    if is_printed:
                        self.read_picture(name, package, unreadable.first_picture)
                elif name.lower().endswith('.emf'):
                    self.read_picture(name, package, lambda drawing: unreadable.written_signs(unreadable.first_drawing(drawing)))
            self.slides = [self.answers[name] for name in slides_in(package)]

    def read(self, name, package, links, is_printed):
        """Keeps the part if it had to be changed, and answers the questions."""
        try:
            xml, outlines = put_outlines_aside(package.read(name))
            part = parse(xml)
        except Exception:
            self.is_understood = False
            return {ask: ask(Element('p:sld')) for ask in QUESTIONS}
        if (usual := find(part, 'p:txStyles', 'p:otherStyle', 'a:lvl1pPr', 'a:defRPr')) is not None:
            self.sizes_in_tables[name] = int(usual.get('sz', 1800))
        size = self.size_in_tables(name, package)
        with contextlib.suppress(Exception):
            if name.startswith('ppt/slides/'):
                forget_lost_pictures(part, name, package)
        is_changed = unreadable.mend(part, links, size, self.office_version, self.languages, self.is_own, is_printed)
        self.table_styles |= {style.text for style in part.iter('a:tableStyleId') if style.text}
        with contextlib.suppress(Exception):
            if name.startswith('ppt/slides/'):
                is_changed |= keep_handwriting(part, name, package)
                if self.counts_from != '1':
                    is_changed |= keep_numbers(part)
                self.languages.update(letters.get('lang') for letters in part.iter('a:rPr'))
                if not self.is_own:
                    behind = texts_behind(name, package, self.designs)
                    is_changed |= keep_arches(part, behind, self.style)
                    is_changed |= keep_sizes(part, behind, self.style, self.office_version)
                    is_changed |= keep_languages(part, name, package, self.designs, self.style)
                    is_changed |= keep_first_lines(part, behind, self.style)
            elif name.startswith('ppt/slide') and not self.is_own:
                self.designs[name] = texts_in(part)
                for text in filter(has_tabs, part.iter('p:txBody')):
                    keep_tabs(text, [self.style], self.office_version)
                    is_changed = True
            elif name.startswith('ppt/diagrams/drawing'):
                is_changed |= keep_colours(part, name, package)
            elif name == 'ppt/presProps.xml':
                is_changed |= drop_lost_show(part, self.shows)
                self.last_shown = next((int(some.get('end')) for some in part.iter('p:sldRg')), None)
            elif name == 'ppt/tableStyles.xml':
                is_changed |= add_styles(part, self.table_styles)
        if is_changed:
            self.changed[name] = put_outlines_back(to_xml(part), outlines)
        return {ask: self.answer(ask, part) for ask in QUESTIONS}

    def answer(self, ask, part):
        """One slide with a number that nobody understands must not cost all others theirs."""
        try:
            return ask(part)
        except Exception:
            self.is_understood = False
            return ask(Element('p:sld'))

    def read_picture(self, name, package, mend):
        with contextlib.suppress(Exception):
            picture = package.read(name)
            if (readable := mend(picture)) != picture:
                self.changed[name] = readable

    def size_in_tables(self, slide, package):
        """That of the slide's master, not of the deck's own style, which may be for letters twice as large."""
        with contextlib.suppress(Exception):
            layout = design_of(package, slide, 'slideLayouts')
            return self.sizes_in_tables[design_of(package, layout, 'slideMasters')]
        return 1800

    def may(self, ask):
        return not (self.slides and self.is_understood) or any(part[ask] for part in self.answers.values())

    def pages(self, document, ask):
        """The slides of the opened deck that may need something."""
        numbers = range(document.DrawPages.Count)
        if self.slides:
            numbers = [number for number, slide in zip(numbers, self.slides) if slide[ask]]
        return [document.DrawPages.getByIndex(number) for number in numbers]

    def copy(self, target):
        """With what was changed. Nothing may lie between entries: the office takes that for damage."""
        with zipfile.ZipFile(self.path) as package, open(self.path, 'rb') as source, open(target, 'wb') as copy:
            entries = sorted(package.infolist(), key=lambda entry: entry.header_offset)
            ends = [*(entry.header_offset for entry in entries[1:]), package.start_dir]
            kept = [(entry, end) for entry, end in zip(entries, ends) if entry.filename not in self.changed]
            for entry, end in kept:
                source.seek(entry.header_offset)
                entry.header_offset = copy.tell()
                while source.tell() < end:
                    copy.write(source.read(min(end - source.tell(), 1024 ** 2)))
            with zipfile.ZipFile(copy, 'w', zipfile.ZIP_DEFLATED) as copied:
                copied.filelist.extend(entry for entry, _ in kept)
                for name, part in self.changed.items():
                    copied.writestr(name, part)
