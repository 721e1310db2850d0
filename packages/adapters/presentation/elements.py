"""XML as elements whose names stand as decks write them: "a:rPr"."""

import posixpath
import re
from functools import lru_cache
from xml.etree import ElementTree
from xml.parsers import expat

OUTLINE = re.compile(rb'<a:pathLst>.*?(?:</a:pathLst>|\Z)', re.DOTALL)  # Looking for an end that isn't there, again and again, would take hours.
LONG_OUTLINE = 1000
YES = '1', 'true'  # PowerPoint writes the first, Canva the second.


def refuse(*_):
    """Few declarations can make a small file take all memory."""
    raise ValueError('No office writes declarations.')


def parse(xml):
    """ElementTree's own reader gives other prefixes to names, and decks refer to theirs: in "Requires" they tell who can read a part."""
    tree = ElementTree.TreeBuilder()
    parser = expat.ParserCreate()
    parser.buffer_text = True
    parser.StartElementHandler, parser.EndElementHandler, parser.CharacterDataHandler = tree.start, tree.end, tree.data
    parser.StartDoctypeDeclHandler = refuse
    parser.Parse(xml, True)
    return tree.close()


def to_xml(tree):
    return b'<?xml version="1.0" encoding="UTF-8"?>' + ElementTree.tostring(tree, 'unicode').encode()


def put_outlines_aside(xml):
    """Maps and drawings consist of points. As elements these would take ten times the memory, and nobody asks for them."""
    outlines = []

    def put_aside(outline):
        if len(outline[0]) < LONG_OUTLINE:
            return outline[0]
        outlines.append(outline[0])
        return b'<a:pathLst outline="%d" />' % (len(outlines) - 1)

    return OUTLINE.sub(put_aside, xml), outlines


def put_outlines_back(xml, outlines):
    return re.sub(rb'<a:pathLst outline="(\d+)" />', lambda place: outlines[int(place[1])], xml)


@lru_cache(maxsize=8)
def links_of(package, part):
    """The parts that one refers to, by the names of its links."""
    folder, name = posixpath.split(part)
    links = parse(package.read(f'{folder}/_rels/{name}.rels'))
    return {link.get('Id'): posixpath.normpath(posixpath.join('/', folder, link.get('Target')))[1:] for link in links}


def find(element, *names):
    """The first child of the first name, of that the first one of the next name, and so on, or nothing."""
    for name in names:
        if element is not None:
            element = element.find(name)
    return element


def percent(share):
    """Decks write "92500" or "92.5%"."""
    return float(share[:-1]) if share.endswith('%') else int(share) / 1000
